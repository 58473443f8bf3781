const MAC_SIGNS: Record<string, string> = { Ctrl: "⌘", Shift: "⇧", Alt: "⌥" };

/** "Ctrl+Shift+V" as the user's computer writes it: on a Mac "⇧⌘V". */
export function shownKeys(keys: string): string {
  if (!navigator.platform.startsWith("Mac")) return keys;
  const [key = "", ...held] = keys.split("+").reverse();
  return held.map((name) => MAC_SIGNS[name]).join("") + key;
}
