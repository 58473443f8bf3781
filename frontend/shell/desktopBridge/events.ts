import { realtimeClient } from "../api/RealtimeClient.ts";

/** Files dragged over the window; the drop's payload holds their absolute `paths`. */
export const DesktopEvent = {
  DRAG_ENTER: "file-drag:enter",
  DRAG_LEAVE: "file-drag:leave",
  DRAG_DROP: "file-drag:drop",
} as const;

export async function listen<Payload>(
  event: string,
  handler: (event: { payload: Payload }) => void,
): Promise<() => void> {
  return realtimeClient.on<Payload>(event, (payload) => handler({ payload }));
}

/** Publishes to every page; a failure is lost. */
export function emit(event: string, payload?: unknown): void {
  realtimeClient.emit(event, payload);
}

export const FOCUS_CHANGED = "window:focus-changed";

export function onFocusChanged(handler: (event: { payload: boolean }) => void): Promise<() => void> {
  return listen(FOCUS_CHANGED, handler);
}
