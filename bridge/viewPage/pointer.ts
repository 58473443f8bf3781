import { isTextField, listen, report, targetOf } from "./frame.ts";

const TOOLTIP_LENGTH = 1000;

export function watchPointer(): void {
  let last = "";
  const tell = (event: MouseEvent) => {
    const target = targetOf(event);
    if (!target || !event.isTrusted) return;
    // The value may begin with the site's own pictures. It always ends with a keyword, which is used instead.
    const named = getComputedStyle(target).cursor.match(/[a-z-]+$/)?.[0] ?? "auto";
    const cursor = named === "auto" ? (isOverText(target, event) ? "text" : "default") : named;
    const tooltip = target.closest("[title]")?.getAttribute("title")?.slice(0, TOOLTIP_LENGTH) ?? "";
    // "mouseover" is always reported: the pointer may come from another frame, which has reported another cursor.
    if (event.type !== "mouseover" && `${cursor} ${tooltip}` === last) return;
    last = `${cursor} ${tooltip}`;
    report({ kind: "pointer", cursor, tooltip });
  };
  listen("mouseover", tell);
  listen("mousemove", tell);
}

function isOverText(target: Element, { clientX: x, clientY: y }: MouseEvent): boolean {
  if (isTextField(target) || (target instanceof HTMLElement && target.isContentEditable)) return true;
  const node = document.caretRangeFromPoint(x, y)?.startContainer;
  if (!(node instanceof Text) || getComputedStyle(target).userSelect === "none") return false;
  const range = new Range();
  range.selectNodeContents(node);
  return [...range.getClientRects()].some(
    (line) => x >= line.left && x <= line.right && y >= line.top && y <= line.bottom,
  );
}
