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
// source. Listens last, so that a part of the page which uses such a key itself gets it first.
addEventListener("keydown", (event) => {
  const { key, shiftKey } = event;
  const letter = commandLetter(event);
  const isShifted = shiftKey && (key === "Escape" || (key === "Delete" && letter !== ""));
  if (key === "F1" || key === "F7" || isShifted || /^[DHJOU]$/.test(letter)) event.preventDefault();
});

// The browser's context menu offers to reload, print or translate the page. It opens only where there is text to copy
// or edit.
addEventListener("contextmenu", (event) => {
  const field = event.target instanceof Element && event.target.closest("input, textarea, [contenteditable]");
  if (!field && getSelection()?.isCollapsed !== false) event.preventDefault();
});
