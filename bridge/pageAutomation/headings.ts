import { elementsIn, isVisible, oneLine, parentOf, renderedText } from "./elements.ts";
import { holdsText } from "./reading.ts";

const LONGEST_HEADING = 80;

/** Where one writes to somebody, rather than a figure or a name. */
export function isForLetters(element: Element): boolean {
  return element.matches("textarea, [contenteditable]:not([contenteditable=false])");
}

/** Over the last field for letters that the page shows. Empty where there is none. */
export function openConversation(): string {
  const field = elementsIn(document).findLast((each) => isForLetters(each) && isVisible(each));
  return field ? headingsOver(field) : "";
}

/** To whom a letter goes, as a reader sees it: the words over the field, each larger than those below them. */
export function headingsOver(field: Element): string {
  const around = new Set<Element>();
  for (let place = parentOf(field); place; place = parentOf(place)) around.add(place);
  const { top, left, right } = field.getBoundingClientRect();
  const isOver = (box: DOMRect) => box.bottom <= top && box.left < right && box.right > left;
  const headings: string[] = [];
  let largest = sizeOf(parentOf(field) ?? field);
  const all = elementsIn(document);
  for (const element of all.slice(0, all.indexOf(field)).reverse()) {
    if (!holdsText(element) || sizeOf(element) <= largest || !isVisible(element)) continue;
    if (!isOver(element.getBoundingClientRect()) || !isHeading(element, around)) continue;
    largest = sizeOf(element);
    headings.unshift(oneLine(renderedText(element)).slice(0, LONGEST_HEADING));
  }
  return headings.join(" › ");
}

function sizeOf(element: Element): number {
  const { fontSize, fontWeight } = getComputedStyle(element);
  return Number.parseFloat(fontSize) + (Number(fontWeight) >= 600 ? 0.5 : 0);
}

/** A menu is none, nor are words in a sentence, or in messages that scroll below the name of whom they are from. */
function isHeading(element: Element, around: ReadonlySet<Element>): boolean {
  const parent = parentOf(element);
  if ((parent && holdsText(parent)) || element.querySelectorAll("a, button").length > 1) return false;
  for (let place = element; !around.has(place); place = parentOf(place) as Element) {
    if (/auto|scroll/.test(getComputedStyle(place).overflowY)) return false;
  }
  return true;
}
