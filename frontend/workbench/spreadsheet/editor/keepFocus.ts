/**
 * The editor takes the keyboard as soon as it stands, from a user who may be typing elsewhere. Until he presses inside
 * `host`, it goes back to where it was, with the caret. Gives the function that ends this.
 */
export function keepFocusOutside(host: HTMLElement): () => void {
  const ended = new AbortController();
  const options = { capture: true, signal: ended.signal };
  let caret: Range | undefined;
  document.addEventListener(
    "focusout",
    () => {
      const selection = getSelection();
      caret = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
    },
    options,
  );
  document.addEventListener(
    "focusin",
    ({ target, relatedTarget }) => {
      if (!(target instanceof HTMLElement) || !target.closest("[data-u-comp=editor]")) return;
      const range = caret;
      queueMicrotask(() => {
        if (!(relatedTarget instanceof HTMLElement)) return target.blur();
        relatedTarget.focus({ preventScroll: true });
        if (relatedTarget.isContentEditable && range) {
          getSelection()?.removeAllRanges();
          getSelection()?.addRange(range);
        }
      });
    },
    options,
  );
  // A user who enters the editor by keyboard reaches its toolbar first.
  for (const press of ["pointerdown", "keydown"]) host.addEventListener(press, () => ended.abort(), options);
  return () => ended.abort();
}
