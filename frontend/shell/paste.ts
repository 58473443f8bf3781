import { readText } from "./desktopBridge/clipboard.ts";

/** Asks an element to paste by itself; one that does cancels the event. */
export const CONTEXT_MENU_PASTE_EVENT = "tavo:context-menu-paste";

/** Pastes the clipboard where the context menu was opened. */
export async function pasteIntoEditable(target: HTMLElement): Promise<void> {
  target.focus();
  const unhandled = target.dispatchEvent(
    new CustomEvent(CONTEXT_MENU_PASTE_EVENT, { bubbles: true, cancelable: true }),
  );
  if (!unhandled) return;
  let text: string;
  try {
    text = await navigator.clipboard.readText().catch(readText);
  } catch {
    document.execCommand("paste");
    return;
  }
  insertTextIntoEditable(target, text);
}

/** Inserts a text as if the user had pasted it, so that the page's own handlers notice. */
export function insertTextIntoEditable(target: HTMLElement, text: string): void {
  if (text === "") return;
  target.focus();
  if (!(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) {
    document.execCommand("insertText", false, text);
    return;
  }
  const { value } = target;
  const start = target.selectionStart ?? value.length;
  const end = target.selectionEnd ?? value.length;
  // React overrides the setter on the element; only the prototype's makes it see a change.
  const prototype = Object.getPrototypeOf(target);
  Object.getOwnPropertyDescriptor(prototype, "value")?.set?.call(
    target,
    value.slice(0, start) + text + value.slice(end),
  );
  target.dispatchEvent(new InputEvent("input", { bubbles: true, inputType: "insertFromPaste", data: text }));
  const caret = start + text.length;
  // Fields such as "email" and "number" have no caret to set.
  if (target.selectionStart !== null) target.setSelectionRange(caret, caret);
}
