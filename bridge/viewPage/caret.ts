import type { Rectangle } from "../../shared/Rectangle.ts";
import { focusedElement, isTextField, listen, placeOf, report } from "./frame.ts";

/** Reports where the caret is, so that an input method's candidates can be shown beside it. */
export function watchCaret(): void {
  let isDue = false;
  let isComposing = false;
  const tell = () => {
    // While a word is being composed, the input method's candidates stay where the word began.
    if (isDue || isComposing) return;
    isDue = true;
    // Look for the caret only after the page has drawn what was typed.
    requestAnimationFrame(() =>
      setTimeout(() => {
        isDue = false;
        const place = document.hasFocus() && !isComposing && caretPlace();
        if (place) report({ kind: "caret", place });
      }),
    );
  };
  listen("compositionstart", () => {
    isComposing = true;
  });
  for (const type of ["compositionend", "focusin"]) {
    listen(type, () => {
      isComposing = false;
      tell();
    });
  }
  for (const type of ["selectionchange", "input", "mouseup", "scrollend", "resize"]) listen(type, tell);
}

function caretPlace(): Rectangle | undefined {
  const element = focusedElement();
  if (isTextField(element)) return caretInField(element);
  if (!(element instanceof HTMLElement) || !element.isContentEditable) return undefined;
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  const place = range && placeOf(range);
  if (place?.height) return { ...place, width: 1 };
  // The caret's range has no height on an empty line, so the line's element is measured.
  const line = range?.startContainer instanceof Element ? range.startContainer : element;
  return { ...placeOf(line), width: 1, height: lineHeightOf(getComputedStyle(line)) };
}

function lineHeightOf(style: CSSStyleDeclaration): number {
  return Number.parseFloat(style.lineHeight) || Number.parseFloat(style.fontSize) * 1.4;
}

let ruler: OffscreenCanvasRenderingContext2D | null | undefined;

/**
 * A text field doesn't tell where its letters are. So the text is measured on a canvas, rather than in a copy of the
 * field, which the page's scripts would see.
 */
function caretInField(field: HTMLInputElement | HTMLTextAreaElement): Rectangle {
  const style = getComputedStyle(field);
  const box = placeOf(field);
  const left = box.x + field.clientLeft + Number.parseFloat(style.paddingLeft);
  const room =
    field.clientWidth - Number.parseFloat(style.paddingLeft) - Number.parseFloat(style.paddingRight);
  ruler ??= new OffscreenCanvas(1, 1).getContext("2d");
  if (ruler) ruler.font = `${style.fontWeight} ${style.fontSize} ${style.fontFamily}`;
  const widthOf = (text: string) => ruler?.measureText(text).width ?? 0;
  const before = field.value.slice(0, field.selectionStart ?? undefined);
  const height = Math.min(lineHeightOf(style), box.height);
  if (field instanceof HTMLInputElement) {
    // For a password, the caret is always reported at the start: its place would tell the password's length.
    const offset = field.type === "password" ? 0 : widthOf(before) - field.scrollLeft;
    return {
      x: left + Math.max(0, Math.min(offset, room)),
      y: box.y + (box.height - height) / 2,
      width: 1,
      height,
    };
  }
  const widths = before.split("\n").map(widthOf);
  const rows = widths.reduce((sum, width) => sum + Math.max(1, Math.ceil(width / room)), 0);
  const top = field.clientTop + Number.parseFloat(style.paddingTop) + (rows - 1) * height - field.scrollTop;
  return {
    x: left + ((widths.at(-1) ?? 0) % room || 0),
    y: box.y + Math.max(0, Math.min(top, box.height - height)),
    width: 1,
    height,
  };
}
