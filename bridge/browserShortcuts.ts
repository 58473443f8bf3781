// The window is a browser's, whose own shortcuts would lead out of the program.

const isMac = navigator.userAgent.includes("Mac");

/** The letter of a command key, by its number: on a Russian keyboard the key types another one. */
function commandLetter({ keyCode, ctrlKey, metaKey, altKey }: KeyboardEvent): string {
  // Ctrl and Alt together type letters on many keyboards; on a Mac, Ctrl alone edits the text.
  return (isMac ? metaKey : ctrlKey) && !altKey ? String.fromCharCode(keyCode) : "";
}

// They would open another window, close or reload this one, or save or print its page.
addEventListener(
  "keydown",
  (event) => {
    if (event.key === "F5" || /^[NPRSTW]$/.test(commandLetter(event))) event.preventDefault();
  },
  { capture: true },
);

// They would open the browser's help, lists, questions and task manager, or show the page's source. Whoever has a
// use for one gets it first, and untouched.
addEventListener("keydown", (event) => {
  const { key, shiftKey } = event;
  const letter = commandLetter(event);
  const isShifted = shiftKey && (key === "Escape" || (key === "Delete" && letter !== ""));
  if (key === "F1" || key === "F7" || isShifted || /^[DHJOU]$/.test(letter)) event.preventDefault();
});

// The browser's own menu offers to reload, print or translate the page, except where there is text to work with.
addEventListener("contextmenu", (event) => {
  const field = event.target instanceof Element && event.target.closest("input, textarea, [contenteditable]");
  if (!field && getSelection()?.isCollapsed !== false) event.preventDefault();
});
