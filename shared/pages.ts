/** Where the main window's page lives. It never changes: the browser keeps stored settings by origin. */
export const PAGE_ORIGIN = "https://app.tavoagent.localhost";

/** Global function of the page that saves everything unsaved; the host calls it before it quits. */
export const FLUSH_PAGE = "__tavoFlushPage";

/** Global function of the page: whether its end would end a task. */
export const HAS_UNFINISHED_WORK = "__tavoHasUnfinishedWork";

/** Global function of the page: asks the user where quitting would lose something, and tells whether it does. */
export const ASK_TO_QUIT = "__tavoAskToQuit";

/** Web mode: where, on its own origin, the page trades the code of its address for the configuration. */
export const WEB_ENTRY = { path: "/enter", header: "x-tavoagent-code" };

/** Web mode: the page's own event that a new link has let another tab in. This one leaves as soon as its work is done. */
export const TAB_ENTERED = "web-tab-entered";
