import { type RefObject, useLayoutEffect, useState } from "react";

export interface StageSize {
  width: number;
  height: number;
}

/** The factor that fits a stage of this size into the element. It follows every change of the element's size. */
export function useStageScale(parent: RefObject<HTMLElement | null>, { width, height }: StageSize): number {
  const [scale, setScale] = useState(0);
  useLayoutEffect(() => {
    const element = parent.current;
    if (!element) return;
    const measure = () => setScale(Math.min(element.clientWidth / width, element.clientHeight / height));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [parent, width, height]);
  return scale;
}
