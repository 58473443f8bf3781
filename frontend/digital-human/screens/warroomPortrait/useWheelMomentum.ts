import { type RefObject, useEffect } from "react";

/** On a large display, a turn of the wheel scrolls further than on a desk. */
const SCROLL_BOOST = 1.2;
const SLOWING = 0.85;
const SLOWEST = 0.5;

/** Lets the wheel scroll with momentum: after a turn, the movement slows down by itself. */
export function useWheelMomentum(area: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = area.current;
    if (!element) return;
    let velocity = 0;
    let frame = 0;
    const move = () => {
      const before = element.scrollTop;
      element.scrollTop += velocity;
      velocity *= SLOWING;
      const isAtEnd = element.scrollTop === before;
      if (!isAtEnd && Math.abs(velocity) >= SLOWEST) frame = requestAnimationFrame(move);
    };
    const onWheel = (event: WheelEvent) => {
      if (Math.abs(event.deltaY) < 1) return;
      event.preventDefault();
      cancelAnimationFrame(frame);
      velocity = event.deltaY * SCROLL_BOOST;
      move();
    };
    element.addEventListener("wheel", onWheel, { passive: false });
    return () => {
      element.removeEventListener("wheel", onWheel);
      cancelAnimationFrame(frame);
    };
  }, [area]);
}
