import { useEffect, useRef } from "react";

const MARGIN = "600px";

/**
 * Stands at the end of a list of which only a part is drawn, and calls `onReach` when the reader comes near. A new
 * `key` makes it check again whether he is near.
 */
export function ReachedEdge({ onReach }: { onReach: () => void }) {
  const element = useRef<HTMLDivElement>(null);
  const reach = useRef(onReach);
  reach.current = onReach;
  useEffect(() => {
    if (!element.current) return;
    const observer = new IntersectionObserver(
      (entries) => entries.some((entry) => entry.isIntersecting) && reach.current(),
      { scrollMargin: MARGIN } as IntersectionObserverInit,
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, []);
  return <div ref={element} aria-hidden />;
}
