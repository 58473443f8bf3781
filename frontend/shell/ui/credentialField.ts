/** Properties of an input for a password or key. They keep password managers from storing or filling it. */
export const credentialField = {
  type: "password",
  autoComplete: "off",
  "data-lpignore": "true",
  "data-1p-ignore": "true",
  "data-form-type": "other",
};
