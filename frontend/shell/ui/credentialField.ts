/** For a field that takes a secret: no password manager is to keep it or fill it. */
export const credentialField = {
  type: "password",
  autoComplete: "off",
  "data-lpignore": "true",
  "data-1p-ignore": "true",
  "data-form-type": "other",
};
