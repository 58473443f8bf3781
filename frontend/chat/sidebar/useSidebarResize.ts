import { type PointerEvent, useRef, useState } from "react";
import { useSettingsStore } from "../../settings/settingsStore.ts";

const SIDEBAR_MIN_WIDTH = 220;
const SIDEBAR_MAX_WIDTH = 400;
/** Dragging the sidebar narrower than this closes it. */
const SIDEBAR_COLLAPSE_THRESHOLD = 150;
const COLLAPSE_PREVIEW_WIDTH = SIDEBAR_COLLAPSE_THRESHOLD - 40;
const SIDEBAR_EXPAND_TRIGGER_PX = 24;

const clampWidth = (width: number) =>
  Math.round(Math.min(SIDEBAR_MAX_WIDTH, Math.max(SIDEBAR_MIN_WIDTH, width)));

interface Drag {
  width: number;
  /** Letting go now closes the sidebar. */
  armed: boolean;
}

/** The sidebar's width, and the handlers of the handle that changes it. Dragged far enough it closes or opens. */
export function useSidebarResize() {
  const storedWidth = useSettingsStore((state) => state.sidebarWidth);
  const collapsed = useSettingsStore((state) => state.sidebarCollapsed);
  const press = useRef<{ x: number; width: number; drag?: Drag }>(undefined);
  // For drawing alone: the pointer can be let go before the last move is drawn.
  const [drag, setDrag] = useState<Drag>();

  const onPointerDown = (event: PointerEvent) => {
    if (event.button !== 0) return;
    // Keeps the drag from selecting text.
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    press.current = { x: event.clientX, width: storedWidth };
  };
  const onPointerMove = (event: PointerEvent) => {
    if (!press.current) return;
    const distance = event.clientX - press.current.x;
    if (distance === 0 && !press.current.drag) return;
    const { sidebarCollapsed, toggleSidebar } = useSettingsStore.getState();
    if (sidebarCollapsed) {
      if (distance < SIDEBAR_EXPAND_TRIGGER_PX) return;
      toggleSidebar();
    }
    const width = press.current.width + distance;
    const armed = width < SIDEBAR_COLLAPSE_THRESHOLD;
    press.current.drag = {
      armed,
      width: armed ? Math.max(COLLAPSE_PREVIEW_WIDTH, width) : clampWidth(width),
    };
    setDrag(press.current.drag);
  };
  const onLostPointerCapture = () => {
    const last = press.current?.drag;
    press.current = undefined;
    setDrag(undefined);
    const { toggleSidebar, setSidebarWidth } = useSettingsStore.getState();
    if (last?.armed) toggleSidebar();
    else if (last) setSidebarWidth(last.width);
  };

  return {
    width: drag?.width ?? clampWidth(storedWidth),
    collapsed,
    isDragging: drag !== undefined,
    armed: drag?.armed ?? false,
    handle: { onPointerDown, onPointerMove, onLostPointerCapture },
  };
}
