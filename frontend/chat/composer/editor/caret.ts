export function moveComposerCaretToEnd(editor: HTMLElement): void {
  editor.focus({ preventScroll: true });
  const range = document.createRange();
  range.selectNodeContents(editor);
  range.collapse(false);
  select(range);
}

const BLANK = /【[^】\n]+】|\[[^\]\n]+\](?!\()/;

/** Selects the first place of a prepared task that the user has to fill in; without one the caret stands at the end. */
export function moveComposerCaretToBlank(editor: HTMLElement): void {
  moveComposerCaretToEnd(editor);
  // Every line after the first is a <div>. Brackets in a chip are no place to fill in.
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
