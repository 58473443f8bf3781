import { type PointerEvent as ReactPointerEvent, useState } from "react";
import type { Rectangle } from "../../../../shared/Rectangle.ts";
import type { StageSize } from "../../avatar/useStageScale.ts";

export const EDGES = ["n", "s", "e", "w", "ne", "nw", "se", "sw"] as const;
export type Edge = (typeof EDGES)[number];

interface DragResizeOptions {
  initial: Rectangle;
  /** The area on which the panel can be moved. A part always stays on it, or nobody could bring the panel back. */
  stage: StageSize;
  minWidth?: number;
  minHeight?: number;
}

const SMALLEST_REST = 120;

/** Lets the user move and resize a panel. Sizes are in the pixels of the stage, which may be shown at another scale. */
export function useDragResize({ initial, stage, minWidth = 700, minHeight = 400 }: DragResizeOptions) {
  const [rect, setRect] = useState(initial);

  const follow = (event: ReactPointerEvent<HTMLElement>, change: (dx: number, dy: number) => Rectangle) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    const handle = event.currentTarget;
    const { clientX, clientY, pointerId } = event;
    const scale = handle.getBoundingClientRect().width / handle.offsetWidth || 1;
    handle.setPointerCapture(pointerId);
    const onMove = (move: PointerEvent) =>
      setRect(change((move.clientX - clientX) / scale, (move.clientY - clientY) / scale));
    handle.addEventListener("pointermove", onMove);
    // This event also comes if the pointer is lost or the panel is removed.
    handle.addEventListener("lostpointercapture", () => handle.removeEventListener("pointermove", onMove), {
      once: true,
    });
  };

  const startDrag = (event: ReactPointerEvent<HTMLElement>) =>
    follow(event, (dx, dy) => ({
      ...rect,
      x: within(SMALLEST_REST - rect.width, rect.x + dx, stage.width - SMALLEST_REST),
      y: within(0, rect.y + dy, stage.height - SMALLEST_REST),
    }));

  const startResize = (edge: Edge) => (event: ReactPointerEvent<HTMLElement>) =>
    follow(event, (dx, dy) => resized(rect, edge, dx, dy, { width: minWidth, height: minHeight }));

  return { rect, startDrag, startResize };
}

/** The new rectangle when an edge or a corner is dragged. The other edges stay where they are. */
export function resized(
  { x, y, width, height }: Rectangle,
  edge: Edge,
  dx: number,
  dy: number,
  least: { width: number; height: number },
): Rectangle {
  const holds = (side: string) => edge.includes(side);
  const wide = Math.max(least.width, width + (holds("e") ? dx : holds("w") ? -dx : 0));
  const high = Math.max(least.height, height + (holds("s") ? dy : holds("n") ? -dy : 0));
  return {
    x: holds("w") ? x + width - wide : x,
    y: holds("n") ? y + height - high : y,
    width: wide,
    height: high,
  };
}

const within = (least: number, value: number, most: number) => Math.min(Math.max(value, least), most);
