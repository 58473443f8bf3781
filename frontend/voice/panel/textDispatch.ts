const WINDOW_MS = 3000;

/** Outlives the panel: a double click may close and open it in between. */
const lastDispatch = new Map<string, { text: string; time: number }>();

/** Whether the text may be sent there now. The same one a moment later is a double click, or was recognised twice. */
export function claimTextDispatch(key: string, text: string, now = Date.now()): boolean {
  const claimed = text.trim();
  const last = lastDispatch.get(key);
  if (!claimed || (last?.text === claimed && now - last.time < WINDOW_MS)) return false;
  lastDispatch.set(key, { text: claimed, time: now });
  return true;
}

/** It was not sent after all, so the user may try again at once. */
export function releaseTextDispatch(key: string): void {
  lastDispatch.delete(key);
}
