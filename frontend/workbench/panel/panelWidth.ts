import { MAX_PANEL_WIDTH, MIN_PANEL_WIDTH } from "../../../shared/browserPanel.ts";

/** The width in pixels that the chat keeps between the sidebar and the workbench. */
const MIDDLE_CONTENT_MIN_WIDTH = 420;
const MAX_WINDOW_SHARE = 0.75;
/** Dragging the panel narrower than this folds it. */
const PANEL_COLLAPSE_THRESHOLD = 280;
const COLLAPSE_PREVIEW_WIDTH = 240;
/** Dragging the panel this many pixels beyond its greatest width maximises it. */
const PANEL_MAXIMIZE_OVERSHOOT = 80;

export interface WidthBounds {
  least: number;
  greatest: number;
}

export interface DraggedWidth {
  width: number;
  /** What happens if the user releases the pointer now. */
  armed?: "collapse" | "maximize";
}

/**
 * How narrow and how wide the panel can be. `shared` is the width that chat and workbench have together: the window
 * without the sidebar.
 */
export function widthBounds(windowWidth: number, shared: number): WidthBounds {
  // A small window has not enough room for both chat and workbench, so each can have half of it.
  const room = Math.max(shared - MIDDLE_CONTENT_MIN_WIDTH, Math.floor(shared / 2));
  return {
    least: Math.min(MIN_PANEL_WIDTH, room),
    greatest: Math.min(Math.round(windowWidth * MAX_WINDOW_SHARE), MAX_PANEL_WIDTH, room),
  };
}

export function draggedWidth(rawWidth: number, { least, greatest }: WidthBounds): DraggedWidth {
  // If the panel is narrower than the threshold from the start, a drag by one pixel must not fold it.
  if (rawWidth < Math.min(PANEL_COLLAPSE_THRESHOLD, least * 0.75)) {
    return { width: Math.min(greatest, Math.max(COLLAPSE_PREVIEW_WIDTH, rawWidth)), armed: "collapse" };
  }
  return {
    width: Math.min(greatest, Math.max(least, rawWidth)),
    armed: rawWidth > greatest + PANEL_MAXIMIZE_OVERSHOOT ? "maximize" : undefined,
  };
}
