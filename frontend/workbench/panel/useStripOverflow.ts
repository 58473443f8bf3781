import { type RefObject, useEffect, useState } from "react";

const SCROLL_STEP = 220;
/** In pixels. A smaller difference comes from rounding, and hides no tab. */
const TOLERANCE = 2;

/** Whether tabs are hidden at either end of the row, and the functions that scroll to them. */
export function useStripOverflow(strip: RefObject<HTMLElement | null>, tabCount: number) {
  const [hidden, setHidden] = useState({ before: false, after: false });
  // biome-ignore lint/correctness/useExhaustiveDependencies: more or fewer tabs change what is hidden
  useEffect(() => {
    const element = strip.current;
    if (!element) return setHidden({ before: false, after: false });
    const measure = () => {
      const { scrollLeft, clientWidth, scrollWidth } = element;
      const before = scrollLeft > TOLERANCE;
      const after = scrollWidth - clientWidth - scrollLeft > TOLERANCE;
      setHidden((last) => (last.before === before && last.after === after ? last : { before, after }));
    };
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    element.addEventListener("scroll", measure);
    return () => {
      observer.disconnect();
      element.removeEventListener("scroll", measure);
    };
  }, [strip, tabCount]);
  const scrollBy = (left: number) => () => strip.current?.scrollBy({ left, behavior: "smooth" });
  return { ...hidden, scrollBack: scrollBy(-SCROLL_STEP), scrollOn: scrollBy(SCROLL_STEP) };
}
