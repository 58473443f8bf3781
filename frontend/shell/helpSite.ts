/** The maker's help site, for example "https://example.com". A build without it offers no guides. */
const helpSite = import.meta.env.TAVOAGENT_BUILD_HELP_SITE?.replace(/\/+$/, "");

export const API_KEY_GUIDE_URL = helpSite && `${helpSite}/help/api-key/`;
export const HELP_GUIDE_URL = helpSite && `${helpSite}/help/guide`;
