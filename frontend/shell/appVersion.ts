/** The version in `package.json`, inserted by the build. */
export const APP_VERSION = import.meta.env.TAVOAGENT_VERSION;
