import { type RefObject, useEffect, useState } from "react";

interface FittedSize {
  scale: number;
  scaledWidth: number;
  scaledHeight: number;
}

/** How far a content has to shrink to fit into its wrapper. Nothing is ever enlarged beyond `maxScale`. */
export function useFitToWidth(
  wrapper: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  maxScale = 1,
  padding = 0,
): FittedSize {
  const [size, setSize] = useState<FittedSize>({ scale: 1, scaledWidth: 0, scaledHeight: 0 });
  useEffect(() => {
    let frame = 0;
    const measure = () => {
      frame = 0;
      const available = (wrapper.current?.clientWidth ?? 0) - 2 * padding;
      const natural = content.current?.scrollWidth ?? 0;
      if (available <= 0 || natural <= 0) return;
      const scale = Math.min(maxScale, available / natural);
      const scaledHeight = (content.current?.scrollHeight ?? 0) * scale;
      setSize({ scale, scaledWidth: natural * scale, scaledHeight });
    };
    const ask = () => {
      frame ||= requestAnimationFrame(measure);
    };
    const observer = new ResizeObserver(ask);
    for (const { current } of [wrapper, content]) if (current) observer.observe(current);
    ask();
    return () => {
      observer.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [wrapper, content, maxScale, padding]);
  return size;
}
