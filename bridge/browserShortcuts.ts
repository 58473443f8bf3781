// This window belongs to a browser, whose own shortcuts would lead the user out of the program.

const isMac = navigator.userAgent.includes("Mac");

/**
 * The Latin letter pressed together with the command key. Read from the key code, since a Russian keyboard types
 * another letter with that key.
 */
function commandLetter({ keyCode, ctrlKey, metaKey, altKey }: KeyboardEvent): string {
  // Ctrl with Alt types letters on many keyboards. On a Mac, Ctrl without Command edits text.
  return (isMac ? metaKey : ctrlKey) && !altKey ? String.fromCharCode(keyCode) : "";
}

// These shortcuts of the browser would open another window, close or reload this one, or save or print its page.
addEventListener(
  "keydown",
  (event) => {
    if (event.key === "F5" || /^[NPRSTW]$/.test(commandLetter(event))) event.preventDefault();
  },
  { capture: true },
);

// These shortcuts would open the browser's help, history, downloads, dialogs and task manager, or show the page's
// source. Not in the capture phase, so that a part of the page that uses such a key gets it first, and untouched.
addEventListener("keydown", (event) => {
  const { key, shiftKey } = event;
  const letter = commandLetter(event);
  const isShifted = shiftKey && (key === "Escape" || (key === "Delete" && letter !== ""));
  if (key === "F1" || key === "F7" || isShifted || /^[DHJOU]$/.test(letter)) event.preventDefault();
});

// The browser's own context menu, with Reload and Print, opens only where there is text to copy or edit.
addEventListener("contextmenu", (event) => {
  const field = event.target instanceof Element && event.target.closest("input, textarea, [contenteditable]");
  if (!field && getSelection()?.isCollapsed !== false) event.preventDefault();
});
