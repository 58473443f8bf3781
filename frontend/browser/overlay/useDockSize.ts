import { useCallback, useRef } from "react";

const EXPANDED_DOCK_BOTTOM_INSET = 6;
const MIN_COMPOSER_DOCK_HEIGHT = 72;
const MIN_COLLAPSED_MESSAGE_DOCK_HEIGHT = 108;

/**
 * A ref for the dock that tells the host how much room it needs. That is read from its content, never from its
 * place: the frame is cut to the dock, so its place would feed back into the next measurement.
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

/** The transcript gives way in a frame that is too low. What it would take if it could is what counts. */
function wantedHeight(dock: HTMLElement): number {
  const border = dock.offsetHeight - dock.clientHeight;
  return [...dock.children].reduce((sum, child) => {
    const most = Number.parseFloat(getComputedStyle(child).maxHeight) || Number.POSITIVE_INFINITY;
    return sum + Math.min(most, child.scrollHeight);
  }, border);
}
