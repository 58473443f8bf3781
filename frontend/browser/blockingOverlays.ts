import { setNativeViewSuspended } from "./nativeViewSuspension.ts";

const CANDIDATES = '[data-tavo-native-overlay], [class*="fixed"][class*="inset-0"]';
const BLOCKING_SHARE = 0.9;

/**
 * Hides the workbench's web page while a layer covers the whole window, such as a dialog or the settings: the page
 * would lie on top of it.
 */
export function startNativeViewOverlayCoordinator(): () => void {
  let isBlocked = false;
  let frame: number | undefined;

  const setBlocked = (blocked: boolean) => {
    isBlocked = blocked;
    setNativeViewSuspended("blocking-overlay", blocked);
  };
  const scheduleSync = () => {
    frame ??= requestAnimationFrame(() => {
      frame = undefined;
      setBlocked([...document.body.querySelectorAll(CANDIDATES)].some(isBlocking));
    });
  };
  // Only these changes can show or remove a covering layer. An answer that is being written changes the page many times
  // a second, and reading the layout each time would be slow.
  const affectsOverlayState = ({ type, target, addedNodes, removedNodes }: MutationRecord) =>
    type === "attributes"
      ? isBlocked || (target as Element).matches(CANDIDATES)
      : [...addedNodes, ...removedNodes].some(holdsCandidate);

  const observer = new MutationObserver((changes) => {
    if (changes.some(affectsOverlayState)) scheduleSync();
  });
  observer.observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ["class", "style", "hidden", "aria-hidden"],
  });
  addEventListener("resize", scheduleSync);
  scheduleSync();
  return () => {
    observer.disconnect();
    removeEventListener("resize", scheduleSync);
    if (frame !== undefined) cancelAnimationFrame(frame);
    setBlocked(false);
  };
}

function holdsCandidate(node: Node): boolean {
  return node instanceof Element && (node.matches(CANDIDATES) || node.querySelector(CANDIDATES) !== null);
}

function isBlocking(layer: Element): boolean {
  if (layer.hasAttribute("data-native-view-exempt")) return false;
  const { display, visibility, pointerEvents, position } = getComputedStyle(layer);
  if (display === "none" || visibility === "hidden" || pointerEvents === "none" || position !== "fixed")
    return false;
  const { width, height } = layer.getBoundingClientRect();
  return width >= innerWidth * BLOCKING_SHARE && height >= innerHeight * BLOCKING_SHARE;
}
