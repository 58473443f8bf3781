export function moveComposerCaretToEnd(editor: HTMLElement): void {
  editor.focus({ preventScroll: true });
  const range = document.createRange();
  range.selectNodeContents(editor);
  range.collapse(false);
  select(range);
}

export function select(range: Range): void {
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** Gives it the keyboard back, with the caret where it was. */
export function resumeComposer(editor: HTMLElement): void {
  if (editor.contains(getSelection()?.anchorNode ?? null)) editor.focus({ preventScroll: true });
  else moveComposerCaretToEnd(editor);
}

/** Puts in what did not come from the keyboard, as one step to undo. Words stay apart. */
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
