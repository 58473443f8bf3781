const WINDOW_MS = 3000;

/**
 * The last text sent to each conversation, and the last one from the home screen, so that a double click sends it only
 * once. They are not kept in the panel, because a double click may close it and open it again.
 */
const lastDispatch = new Map<string, { text: string; time: number }>();

/** Whether the text may be sent now. The same one within 3 seconds is a double click, or was recognised twice. */
export function claimTextDispatch(key: string, text: string, now = Date.now()): boolean {
  const claimed = text.trim();
  const last = lastDispatch.get(key);
  if (!claimed || (last?.text === claimed && now - last.time < WINDOW_MS)) return false;
  lastDispatch.set(key, { text: claimed, time: now });
  return true;
}

/** Call it when the text was not sent after all, so that the user may try again at once. */
export function releaseTextDispatch(key: string): void {
  lastDispatch.delete(key);
}
