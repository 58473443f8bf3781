/**
 * Accepts Ctrl+S and Cmd+S, also with Shift or Caps Lock, but not with Alt.
 */
export function isSaveKey({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  return key.toLowerCase() === "s" && (ctrlKey || metaKey) && !altKey;
}
