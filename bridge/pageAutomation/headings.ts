import { elementsIn, isVisible, oneLine, parentOf, renderedText } from "./elements.ts";
import { holdsText } from "./reading.ts";

const LONGEST_HEADING = 80;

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
    if (!isOver(element.getBoundingClientRect()) || isWithinText(element, around)) continue;
    largest = sizeOf(element);
    headings.unshift(oneLine(renderedText(element)).slice(0, LONGEST_HEADING));
  }
  return headings.join(" › ");
}

function sizeOf(element: Element): number {
  const { fontSize, fontWeight } = getComputedStyle(element);
  return Number.parseFloat(fontSize) + (Number(fontWeight) >= 600 ? 0.5 : 0);
}

/** Words in a sentence, or in messages that scroll below the name of whom they are from. */
function isWithinText(element: Element, around: ReadonlySet<Element>): boolean {
  const parent = parentOf(element);
  if (parent && holdsText(parent)) return true;
  for (let place = element; !around.has(place); place = parentOf(place) as Element) {
    if (/auto|scroll/.test(getComputedStyle(place).overflowY)) return true;
  }
  return false;
}
