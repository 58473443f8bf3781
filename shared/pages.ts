/** Where the main window's page lives. It never changes: the browser keeps stored settings by origin. */
export const PAGE_ORIGIN = "https://app.tavoagent.localhost";

/** Global function of the page that saves everything unsaved; the host calls it before it quits. */
export const FLUSH_PAGE = "__tavoFlushPage";

/** Global function of the page: whether closing the page now would break off a task. */
export const HAS_UNFINISHED_WORK = "__tavoHasUnfinishedWork";

/**
 * Global function of the page. If quitting would lose something, it asks the user whether to quit, and returns true:
 * the host then leaves the quitting to the page.
 */
export const ASK_TO_QUIT = "__tavoAskToQuit";

/**
 * In web mode, the page runs in the user's own browser. There it sends the code from its address to this path and gets
 * its configuration.
 */
export const WEB_ENTRY = { path: "/enter", header: "x-tavoagent-code" };

/**
 * Event inside a page in web mode: another tab has been let in and takes over. This tab ends as soon as its running
 * work is done.
 */
export const TAB_ENTERED = "web-tab-entered";
