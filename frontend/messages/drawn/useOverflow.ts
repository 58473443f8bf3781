import { useEffect, useState } from "react";

/**
 * How many pixels the height must go beyond the limit, up or down, before the result changes. Without this, small
 * changes of the size would make the block flicker.
 */
const BAND = 8;

/** Whether the element is taller than the limit. */
export function useOverflow(element: HTMLElement | null, maxHeight: number): boolean {
  const [overflows, setOverflows] = useState(false);
  useEffect(() => {
    if (!element) return;
    const observer = new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {};
      if (width > 0) setOverflows((did) => height > maxHeight + (did ? -BAND : BAND));
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [element, maxHeight]);
  return overflows;
}
