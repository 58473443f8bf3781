/*
 * Turns drags and arrow keys on the handle into a panel width. During a drag the width lives in
 * local state and hides the stored one. The end of the drag folds the panel or stores the width,
 * and may also maximise.
 */
import { type KeyboardEvent, type PointerEvent, type RefObject, useRef, useState } from "react";
import { useBrowserPanelStore } from "../../browser/browserPanelStore.ts";
import { command } from "../../browser/panel/panelCommands.ts";
import { foldPanel } from "./folding.ts";
import { type DraggedWidth, draggedWidth, type WidthBounds, widthBounds } from "./panelWidth.ts";

/**
 * The panel is on the right, so moving its left edge to the left widens it.
 */
const KEY_STEPS: Record<string, number> = { ArrowLeft: 24, ArrowRight: -24 };

interface Press {
  x: number;
  width: number;
  bounds: WidthBounds;
  /**
   * Unset until the pointer has moved, so a mere click changes nothing.
   */
  last?: DraggedWidth;
}

/** The panel's width, and the event handlers of its handle. The host gets a new width once, when a drag ends. */
export function usePanelResize(sheet: RefObject<HTMLElement | null>, onMaximize: () => void) {
  const storedWidth = useBrowserPanelStore(({ snapshot }) => snapshot.width);
  const press = useRef<Press>(undefined);
  const [drag, setDrag] = useState<DraggedWidth>();

  const measure = () => ({
    width: sheet.current?.offsetWidth ?? 0,
    bounds: widthBounds(innerWidth, sheet.current?.parentElement?.clientWidth ?? 0),
  });
  // The local width is dropped only once the request has settled, even if it failed, so the panel
  // does not jump back to the old width meanwhile.
  const store = (width: number) =>
    command(({ setWidth }) => setWidth(width).finally(() => setDrag(undefined)));

  const handle = {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      event.preventDefault();
      // Without the capture, the web page beside the handle would get the pointer's moves.
      event.currentTarget.setPointerCapture(event.pointerId);
      press.current = { x: event.clientX, ...measure() };
    },
    onPointerMove({ clientX }: PointerEvent) {
      if (!press.current) return;
      const { x, width, bounds } = press.current;
      if (clientX === x && !press.current.last) return;
      // Measured from the start of the press: 500 wide, pressed at 900 and moved to 850, gives
      // 550.
      press.current.last = draggedWidth(width + x - clientX, bounds);
      setDrag(press.current.last);
    },
    // Runs however the capture ends, on release as well as on a cancelled pointer.
    onLostPointerCapture() {
      const last = press.current?.last;
      press.current = undefined;
      if (!last) return;
      setDrag({ width: last.width });
      if (last.armed === "collapse") return foldPanel();
      store(last.width);
      if (last.armed === "maximize") onMaximize();
    },
    onKeyDown({ key }: KeyboardEvent) {
      const step = KEY_STEPS[key];
      if (!step) return;
      const { width, bounds } = measure();
      // Keys stay within the bounds, so they neither fold nor maximise.
      store(Math.min(bounds.greatest, Math.max(bounds.least, width + step)));
    },
  };
  return { width: drag?.width ?? storedWidth, armed: drag?.armed, handle };
}
