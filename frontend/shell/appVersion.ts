/** The version that package.json names; the build puts it in. */
export const APP_VERSION = import.meta.env.TAVOAGENT_VERSION;
