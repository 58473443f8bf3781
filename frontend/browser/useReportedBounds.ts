import { type RefObject, useLayoutEffect } from "react";
import type { Rectangle } from "../../shared/Rectangle.ts";

/** Calls `report` with the element's place in the window: at once, and whenever the element or window changes size. */
export function useReportedBounds(
  target: RefObject<HTMLElement | null>,
  report: (bounds: Rectangle) => void,
): void {
  useLayoutEffect(() => {
    const element = target.current;
    if (!element) return;
    let reported = "";
    const measure = () => {
      const { x, y, width, height } = element.getBoundingClientRect();
      const bounds = { x, y, width, height };
      if (JSON.stringify(bounds) === reported) return;
      reported = JSON.stringify(bounds);
      report(bounds);
    };
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    addEventListener("resize", measure);
    measure();
    return () => {
      observer.disconnect();
      removeEventListener("resize", measure);
    };
  }, [target, report]);
}
