/** With Ctrl they would save, print or show the source of the page, or open the browser's own lists. */
const LETTERS = /^Key[DHJOPSU]$/;

/** The window is a browser's, and these keys would open its task manager, its help or its questions. */
export function muteBrowserKeys(): () => void {
  const mute = (event: KeyboardEvent) => {
    const { key, code, shiftKey, ctrlKey, altKey } = event;
    // Ctrl and Alt together type letters on many keyboards; on a Mac, Ctrl alone edits the text.
    const isCommand = (navigator.userAgent.includes("Mac") ? event.metaKey : ctrlKey) && !altKey;
    const isMuted =
      key === "F1" ||
      key === "F7" ||
      (key === "Escape" && shiftKey) ||
      (isCommand && (LETTERS.test(code) || (key === "Delete" && shiftKey)));
    if (isMuted) event.preventDefault();
  };
  // Last of all, so that whoever has a use for the key gets it untouched.
  window.addEventListener("keydown", mute);
  return () => window.removeEventListener("keydown", mute);
}
