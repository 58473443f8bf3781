const ELLIPSIS = "…";
const FALLBACK_CHARACTER_WIDTH = 8;

let context: CanvasRenderingContext2D | null | undefined;

function measureText(text: string, font: string): number {
  context ??= document.createElement("canvas").getContext("2d");
  if (!context) return text.length * FALLBACK_CHARACTER_WIDTH;
  context.font = font;
  return context.measureText(text).width;
}

/**
 * The extension of a file name. It must not hold a space, because a dot can also stand in a name: "Müller GmbH & Co. KG
 * Import-Export".
 */
const EXTENSION = /(?<=.)\.[^.\s]{1,8}$/;

/** Splits a name so that it can be cut in its middle: its end, with the extension, tells more about a file. */
export function splitMiddleEllipsis(text: string, tailLength: number): { head: string; tail: string } {
  const extensionLength = EXTENSION.exec(text)?.[0].length ?? 0;
  const kept = Math.max(tailLength, extensionLength + 2);
  if (text.length <= kept) return { head: text, tail: "" };
  return { head: text.slice(0, -kept), tail: text.slice(-kept) };
}

/** How many characters of `head` fit into `room` pixels. */
export function fitHeadCount(head: string, room: number, font: string, measure = measureText): number {
  if (room <= 0) return 0;
  let low = 0;
  let high = head.length;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (measure(head.slice(0, middle), font) <= room) low = middle;
    else high = middle - 1;
  }
  return low;
}

/** The part of `head` that fits before `tail`, with a "…" if it had to be cut. */
export function fittedHead(head: string, tail: string, width: number, font: string): string {
  const room = width - measureText(tail, font);
  const ellipsisWidth = measureText(ELLIPSIS, font);
  if (measureText(head, font) + ellipsisWidth <= room) return head;
  return head.slice(0, fitHeadCount(head, room - ellipsisWidth, font)) + ELLIPSIS;
}
