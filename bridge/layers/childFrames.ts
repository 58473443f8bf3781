/*
 * Keeps the iframes that the host places over the window's page, by the id the host gives them. A
 * frame is created hidden, and later messages place, show, focus or remove it. When a frame takes
 * the keyboard, the element that had it is remembered, and gets it back when the frame is hidden
 * or removed.
 */
import type { FramePlacement } from "../../shared/windowLayers.ts";
import { desktop, element, layerHost, layerRoot } from "./layerRoot.ts";

interface Frame {
  element: HTMLIFrameElement;
  /** The element that had the keyboard before this frame took it. */
  returnTo?: Element | null;
}

const frames = new Map<number, Frame>();

export function startChildFrames(): void {
  // The host calls this function by its name and gets the element back, from which it learns the id of the new frame.
  Object.defineProperty(globalThis, "tavoDesktopCreateFrame", { value: createFrame });
  desktop.on<FramePlacement>("frame:place", place);
  desktop.on<number>("frame:remove", (id) => {
    const frame = frames.get(id);
    if (!frame) return;
    frames.delete(id);
    // Before the removal, which would take the focus from the frame and leave nothing to return.
    returnKeyboard(frame);
    frame.element.remove();
  });
}

function createFrame(id: number, title: string): HTMLIFrameElement {
  const frame = element("iframe", { title, allow: "clipboard-write; focus-without-user-activation" });
  frame.sandbox.add("allow-scripts", "allow-same-origin", "allow-forms", "allow-popups");
  frame.style.visibility = "hidden";
  layerRoot.append(frame);
  frames.set(id, { element: frame });
  return frame;
}

function place({ id, bounds: { x, y, width, height }, visible, url, focus }: FramePlacement): void {
  const frame = frames.get(id);
  if (!frame) return;
  if (!visible) returnKeyboard(frame);
  // Keeps the frame inside the window even when that is resized: at x 900 and width 400, a window
  // 1000 wide puts it at 600.
  Object.assign(frame.element.style, {
    left: `clamp(0px, ${x}px, 100vw - ${width}px)`,
    top: `clamp(0px, ${y}px, 100vh - ${height}px)`,
    width: `${width}px`,
    height: `${height}px`,
    visibility: visible ? "visible" : "hidden",
  });
  if (url) frame.element.src = url;
  if (focus && layerRoot.activeElement !== frame.element) {
    // For anything focused within the layers, the document names only their host element, so the
    // layer root is asked.
    frame.returnTo = document.activeElement === layerHost ? layerRoot.activeElement : document.activeElement;
    frame.element.focus();
  }
}

function returnKeyboard({ element, returnTo }: Frame): void {
  // If the user has moved on to another element, the focus stays there.
  if (layerRoot.activeElement !== element) return;
  window.focus();
  if (returnTo instanceof HTMLElement) returnTo.focus();
}
