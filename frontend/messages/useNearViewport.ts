import { type RefObject, useEffect, useState } from "react";

const MARGIN = "400px";

/** Whether the element has come near the visible part of the page; once true, it stays so. */
export function useNearViewport(element: RefObject<Element | null>): boolean {
  const [isNear, setIsNear] = useState(false);
  useEffect(() => {
    if (isNear || !element.current) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && setIsNear(true),
      // `rootMargin` extends only the window. The message list scrolls inside it, and needs `scrollMargin`.
      { rootMargin: MARGIN, scrollMargin: MARGIN } as IntersectionObserverInit,
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element, isNear]);
  return isNear;
}
