/** Sizes in pixels. */
export const SIDEBAR_MIN_WIDTH = 220;
export const SIDEBAR_MAX_WIDTH = 400;
/** Dragging the sidebar's edge below this width arms collapsing. */
export const SIDEBAR_COLLAPSE_THRESHOLD = 150;
/** A drag that starts on the collapsed sidebar opens it only once the pointer has moved this far. */
export const SIDEBAR_EXPAND_TRIGGER_PX = 24;
export const RECENTS_PREVIEW_LIMIT = 5;
/** The most conversations that the task search lists. */
export const MAX_RESULTS = 60;
/** The message list offers its jump to the end when this much more lies below. */
export const SCROLL_BUTTON_MIN_OVERFLOW = 400;
export const AUTO_SCROLL_INTERVAL_MS = 48;
/** Marks the empty element at the end of the message list. */
export const BOTTOM_SENTINEL_ATTR = "data-chat-bottom-sentinel";
export const TITLE_BAR_BUTTON =
  "grid size-8 place-items-center rounded-row text-muted transition-colors duration-120 hover:bg-hover hover:text-primary focus-visible:bg-hover";
