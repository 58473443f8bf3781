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
  /** If the user lets go of the edge now, the sidebar closes. */
  armed: boolean;
}

/**
 * The sidebar's width, and the event handlers of the edge with which the user changes it. Dragged far enough, the
 * sidebar closes or opens.
 */
export function useSidebarResize() {
  const storedWidth = useSettingsStore((state) => state.sidebarWidth);
  const collapsed = useSettingsStore((state) => state.sidebarCollapsed);
  const press = useRef<{ x: number; width: number; drag?: Drag }>(undefined);
  // Used only for drawing. The width that is stored comes from `press`, since the user can let go before the last move
  // is drawn.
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
