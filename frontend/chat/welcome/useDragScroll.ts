import { type MouseEvent, type PointerEvent, useRef } from "react";

/** A press that moves no further than this many pixels is a click. */
const DRAG_THRESHOLD = 4;

/**
 * Lets the user drag a horizontal row with the pointer. The click with which a drag ends does not press any button in
 * the row.
 */
export function useDragScroll<Element extends HTMLElement>() {
  const ref = useRef<Element>(null);
  const press = useRef<{ pointerId: number; x: number; scrollLeft: number }>(undefined);
  const hasDragged = useRef(false);

  const onPointerDown = ({ pointerId, clientX, currentTarget }: PointerEvent<Element>) => {
    press.current = { pointerId, x: clientX, scrollLeft: currentTarget.scrollLeft };
    hasDragged.current = false;
  };
  const onPointerMove = ({ pointerId, clientX, currentTarget }: PointerEvent<Element>) => {
    if (press.current?.pointerId !== pointerId) return;
    const distance = clientX - press.current.x;
    currentTarget.scrollLeft = press.current.scrollLeft - distance;
    if (hasDragged.current || Math.abs(distance) <= DRAG_THRESHOLD) return;
    hasDragged.current = true;
    currentTarget.setPointerCapture(pointerId);
  };
  const end = ({ pointerId }: PointerEvent<Element>) => {
    if (press.current?.pointerId === pointerId) press.current = undefined;
  };
  const onClickCapture = (event: MouseEvent<Element>) => {
    if (!hasDragged.current) return;
    event.preventDefault();
    event.stopPropagation();
    hasDragged.current = false;
  };
  return { ref, onPointerDown, onPointerMove, onPointerUp: end, onPointerCancel: end, onClickCapture };
}
