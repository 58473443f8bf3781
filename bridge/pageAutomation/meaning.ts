import type { SemanticLocator } from "../../shared/pageAutomation.ts";
import { firstLine, isVisible, oneLine, renderedText, roleOfElement } from "./elements.ts";

const MARK = "data-tavo-semantic-target";
const FIELDS = 'input, textarea, select, [contenteditable="true"]';
const CANDIDATES =
  'button, a, input, textarea, select, label, [role], [data-testid], [contenteditable="true"]';

/** Marks the element that a person would mean by this, and gives the selector of the mark. */
export function findByMeaning(locator: SemanticLocator): string {
  for (const element of document.querySelectorAll(`[${MARK}]`)) element.removeAttribute(MARK);
  const candidates = [...document.querySelectorAll(CANDIDATES)].filter(isVisible);
  const target =
    locator.by === "label"
      ? fieldOf(candidates.find((element) => element.matches("label") && isNamed(element, locator.wanted)))
      : candidates.find((element) => fits(element, locator));
  if (!target) throw new Error("Semantic locator did not match any visible element");
  target.setAttribute(MARK, "true");
  return `[${MARK}="true"]`;
}

function fits(element: Element, locator: SemanticLocator): boolean {
  const { by, wanted } = locator;
  if (by === "testId") return element.getAttribute("data-testid") === wanted;
  if (by === "placeholder") {
    return normalized(element.getAttribute("placeholder") ?? "").includes(normalized(wanted));
  }
  if (by === "role") {
    const role = normalized(element.getAttribute("role") ?? "") || roleOfElement(element);
    return role === normalized(wanted) && isNamed(element, locator.name ?? "");
  }
  return isNamed(element, wanted);
}

function isNamed(element: Element, part: string): boolean {
  const name = firstLine([
    element.getAttribute("aria-label"),
    element.getAttribute("title"),
    renderedText(element),
    element.textContent,
  ]);
  return normalized(name).includes(normalized(part));
}

function fieldOf(label: Element | undefined): Element | null | undefined {
  const id = label?.getAttribute("for");
  return id ? document.getElementById(id) : label?.querySelector(FIELDS);
}

function normalized(text: string): string {
  return oneLine(text).toLowerCase();
}
