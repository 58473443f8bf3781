export function moveComposerCaretToEnd(editor: HTMLElement): void {
  editor.focus({ preventScroll: true });
  const range = document.createRange();
  range.selectNodeContents(editor);
  range.collapse(false);
  select(range);
}

const BLANK = /【[^】\n]+】|\[[^\]\n]+\](?!\()/;

/**
 * Selects the first blank of a prepared text, such as "[product]", for the user to fill in. Without one the caret goes
 * to the end.
 */
export function moveComposerCaretToBlank(editor: HTMLElement): void {
  moveComposerCaretToEnd(editor);
  // Look for the blank only in the text itself: the label of a chip may have brackets, too. Every line after the first
  // is a <div>.
  const lines = [...editor.childNodes].flatMap((node) =>
    node instanceof HTMLDivElement ? [...node.childNodes] : node,
  );
  const text = lines.find((node) => node instanceof Text && BLANK.test(node.data)) as Text | undefined;
  const blank = BLANK.exec(text?.data ?? "");
  if (!text || !blank) return;
  const range = document.createRange();
  range.setStart(text, blank.index);
  range.setEnd(text, blank.index + blank[0].length);
  select(range);
}

export function select(range: Range): void {
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** Gives the editor the focus back, with the caret where it was. */
export function resumeComposer(editor: HTMLElement): void {
  if (editor.contains(getSelection()?.anchorNode ?? null)) editor.focus({ preventScroll: true });
  else moveComposerCaretToEnd(editor);
}

/**
 * Inserts text that was not typed, such as a dictation, as one step to undo. Adds a blank where two words would touch.
 */
export function insertAtCaret(editor: HTMLElement, text: string): void {
  resumeComposer(editor);
  const selection = getSelection();
  selection?.collapseToEnd();
  const typed = document.createRange();
  typed.selectNodeContents(editor);
  if (selection?.focusNode) typed.setEnd(selection.focusNode, selection.focusOffset);
  const needsBlank = /[\w.,;:!?)]$/.test(typed.toString()) && /^\w/.test(text);
  document.execCommand("insertText", false, needsBlank ? ` ${text}` : text);
}
