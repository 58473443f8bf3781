import { realtimeClient } from "../api/RealtimeClient.ts";

/** Events about files that are dragged over the window. The payload of `DRAG_DROP` is a `FileDrop`. */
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

/** Sends an event to every page, through the host. A failure is ignored. */
export function emit(event: string, payload?: unknown): void {
  realtimeClient.emit(event, payload);
}

export const FOCUS_CHANGED = "window:focus-changed";

export function onFocusChanged(handler: (event: { payload: boolean }) => void): Promise<() => void> {
  return listen(FOCUS_CHANGED, handler);
}
