/**
 * Puts sanitised HTML into the editor, unless it already shows that. New content moves the cursor, and loses the undo
 * history and any word that an input method is composing.
 */
export function showSignature(area: HTMLElement, html: string): void {
  // At the end of a line, the browser writes a space as "&nbsp;".
  if (area.innerHTML.replaceAll("&nbsp;", " ") === html) return;
  const behindCaret = document.activeElement === area ? lengthBehindCaret(area) : undefined;
  area.innerHTML = html;
  if (behindCaret !== undefined) placeCaret(area, behindCaret);
}

/**
 * The cursor's distance from the end of the text. It stays the same when sanitising shortens what was just pasted
 * before the cursor.
 */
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
