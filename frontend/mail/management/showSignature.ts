/**
 * Puts sanitised HTML into the editor, unless it shows that already: new content costs the caret, what can be
 * undone, and the word that an input method is building.
 */
export function showSignature(area: HTMLElement, html: string): void {
  // The browser writes a space at the end of a line as one that does not break.
  if (area.innerHTML.replaceAll("&nbsp;", " ") === html) return;
  const behindCaret = document.activeElement === area ? lengthBehindCaret(area) : undefined;
  area.innerHTML = html;
  if (behindCaret !== undefined) placeCaret(area, behindCaret);
}

/** Counted from the end: what was just pasted stands before the caret, and may shrink. */
function lengthBehindCaret(area: HTMLElement): number {
  const { focusNode, focusOffset } = getSelection() as Selection;
  const range = document.createRange();
  range.selectNodeContents(area);
  if (focusNode) range.setStart(focusNode, focusOffset);
  return range.toString().length;
}

function placeCaret(area: HTMLElement, behindCaret: number): void {
  let before = area.textContent.length - behindCaret;
  const texts = document.createTreeWalker(area, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const { length } = texts.currentNode as Text;
    if (before <= length) {
      getSelection()?.collapse(texts.currentNode, Math.max(0, before));
      return;
    }
    before -= length;
  }
}
