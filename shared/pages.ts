/** Where the main window's page lives. It never changes: the browser keeps stored settings by origin. */
export const PAGE_ORIGIN = "https://app.tavoagent.localhost";

/** Global function of the page that saves everything unsaved; the host calls it before it quits. */
export const FLUSH_PAGE = "__tavoFlushPage";

/** Web mode: where, on its own origin, the page trades the code of its address for the configuration. */
export const WEB_ENTRY = { path: "/enter", header: "x-tavoagent-code" };
