import { useCallback, useRef } from "react";

const EXPANDED_DOCK_BOTTOM_INSET = 6;
const MIN_COMPOSER_DOCK_HEIGHT = 72;
const MIN_COLLAPSED_MESSAGE_DOCK_HEIGHT = 108;

/**
 * A ref for the overlay's outermost element, the dock. It tells the host how much room the dock needs. The size is
 * taken from the dock's content and not from its position: the host fits the frame to the dock, so every measurement
 * would change the next one.
 */
export function useDockSize(isMinimized: boolean, hasMessage: boolean) {
  const reported = useRef("");
  return useCallback(
    (dock: HTMLElement) => {
      const measure = () => {
        const least = hasMessage ? MIN_COLLAPSED_MESSAGE_DOCK_HEIGHT : MIN_COMPOSER_DOCK_HEIGHT;
        const size = isMinimized
          ? { width: dock.offsetWidth, height: dock.offsetHeight }
          : { width: 0, height: Math.ceil(Math.max(least, wantedHeight(dock) + EXPANDED_DOCK_BOTTOM_INSET)) };
        if (JSON.stringify(size) === reported.current) return;
        reported.current = JSON.stringify(size);
        window.__TAVOAGENT_BROWSER_CHAT_OVERLAY__?.setContentSize(size).catch(() => {});
      };
      const observer = new ResizeObserver(measure);
      for (const element of [dock, ...dock.querySelectorAll(":scope > *, :scope > * > *")])
        observer.observe(element);
      return () => observer.disconnect();
    },
    [isMinimized, hasMessage],
  );
}

/** How high the dock would be in a frame with enough room. In one that is too low, its transcript shrinks. */
function wantedHeight(dock: HTMLElement): number {
  const border = dock.offsetHeight - dock.clientHeight;
  return [...dock.children].reduce((sum, child) => {
    const most = Number.parseFloat(getComputedStyle(child).maxHeight) || Number.POSITIVE_INFINITY;
    return sum + Math.min(most, child.scrollHeight);
  }, border);
}
