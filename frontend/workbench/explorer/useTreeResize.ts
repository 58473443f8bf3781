import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import { MAX_PROJECT_TREE_WIDTH, MIN_PROJECT_TREE_WIDTH } from "../../../shared/browserPanel.ts";

const KEY_STEPS: Record<string, number> = { ArrowLeft: 24, ArrowRight: -24 };

const clamp = (width: number) => Math.max(MIN_PROJECT_TREE_WIDTH, Math.min(MAX_PROJECT_TREE_WIDTH, width));

/** The tree's width, and the events of the handle at its left edge. A new width is stored when a drag ends. */
export function useTreeResize(storedWidth: number, store: (treeWidth: number) => void) {
  const press = useRef<{ x: number; width: number; last?: number }>(undefined);
  const [dragged, setDragged] = useState<number>();
  const startResize = (event: PointerEvent) => {
    if (event.button !== 0) return;
    event.preventDefault();
    // Without the capture, a preview beside the tree that is an iframe would take the pointer's moves.
    event.currentTarget.setPointerCapture(event.pointerId);
    press.current = { x: event.clientX, width: storedWidth };
  };
  const handle = {
    onPointerDown: startResize,
    onPointerMove({ clientX }: PointerEvent) {
      if (!press.current) return;
      press.current.last = clamp(press.current.width + press.current.x - clientX);
      setDragged(press.current.last);
    },
    onLostPointerCapture() {
      if (press.current?.last !== undefined) store(press.current.last);
      press.current = undefined;
      setDragged(undefined);
    },
    onKeyDown({ key }: KeyboardEvent) {
      const step = KEY_STEPS[key];
      if (step) store(clamp(storedWidth + step));
    },
  };
  return { width: dragged ?? storedWidth, handle };
}
