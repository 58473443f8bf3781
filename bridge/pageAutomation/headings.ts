import { LETTER } from "../../shared/pageAutomation.ts";
import { elementsIn, isVisible, oneLine, parentOf, renderedText } from "./elements.ts";
import { isField, nameOf } from "./names.ts";
import { holdsText } from "./reading.ts";

const LONGEST_HEADING = 80;
/** Over those in a site's head stands nothing, and some pages have no headings. */
const MOST_TRIED = 10;

/** Where one writes to somebody, rather than a figure or a name. */
export function isForLetters(element: Element): boolean {
  return element.matches("textarea, [contenteditable]:not([contenteditable=false])");
}

/** Over the last field for letters that the page shows, or else over its first field that stands under any. */
export function openConversation(): string {
  const fields = shownFields();
  const letter = fields.findLast(isForLetters);
  if (letter) return headingsOver(letter);
  for (const field of fields.slice(0, MOST_TRIED)) {
    const headings = headingsOver(field);
    if (headings) return headings;
  }
  return "";
}

export function fieldNames(): string[] {
  return [...new Set(shownFields().map(keyOf))];
}

/** What stands beside a field for letters often names their reader. */
export function keyOf(field: Element): string {
  return isForLetters(field) ? LETTER : nameOf(field);
}

function shownFields(): Element[] {
  return elementsIn(document).filter((each) => isField(each) && isVisible(each));
}

/** To whom a letter or an offer goes, as a reader sees it: the words over the field, each larger than those below. */
export function headingsOver(field: Element): string {
  const around = new Set<Element>();
  for (let place = parentOf(field); place; place = parentOf(place)) around.add(place);
  const { top, left, right } = field.getBoundingClientRect();
  const dialog = [...around].find((each) => getComputedStyle(each).position === "fixed");
  const isOver = (element: Element) => {
    const box = element.getBoundingClientRect();
    // A dialog may lie upon the words that it is about.
    const isBehind = dialog !== undefined && !dialog.contains(element);
    return (isBehind || box.bottom <= top) && box.left < right && box.right > left;
  };
  const headings: string[] = [];
  let largest = sizeOf(parentOf(field) ?? field);
  const all = elementsIn(document);
  for (const element of all.slice(0, all.indexOf(field)).reverse()) {
    if (!holdsText(element) || sizeOf(element) <= largest || !isVisible(element)) continue;
    if (!isOver(element) || !isHeading(element, around)) continue;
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
