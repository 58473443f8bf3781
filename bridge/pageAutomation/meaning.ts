import type { FoundElement, SemanticLocator } from "../../shared/pageAutomation.ts";
import { describe } from "./descriptions.ts";
import { elementsIn, isVisible, oneLine, renderedText, requireElement } from "./elements.ts";
import { openConversation } from "./headings.ts";
import { interactiveElements, isControl, isShown } from "./interactive.ts";
import { canonicalRole, isField, namesOf, roleOf } from "./names.ts";
import { shown } from "./reading.ts";

const MOST_TOLD = 15;

/** Of one named by what it means to a reader there must be no second. */
export function targeted(target: string | SemanticLocator): Element {
  return typeof target === "string" ? requireElement(target) : theOneMeant(target);
}

export function find(target: string | SemanticLocator): FoundElement {
  const [line = ""] = describe([targeted(target)]);
  return { selector: referenceIn(line), line, conversation: openConversation(), shown: shown() };
}

function referenceIn(line: string): string {
  return `@${/\[ref=(e\d+)\]/.exec(line)?.[1]}`;
}

function theOneMeant(locator: SemanticLocator): Element {
  const candidates = candidatesFor(locator);
  const found = distinct(fitting(candidates, locator));
  const [only] = found;
  if (only && found.length === 1) return only;
  if (only) throw new Error(`有 ${found.length} 个元素符合，请用其中一个的 ref：\n${told(found)}`);
  const others = locator.by === "text" ? [] : candidates;
  throw new Error(`页面上没有这个元素${others.length > 0 ? `，只有：\n${told(others)}` : ""}`);
}

/** A name that is exactly the one wanted goes before all that only contain it. */
function fitting(candidates: Element[], locator: SemanticLocator): Element[] {
  const { by, wanted, name } = { name: undefined, ...locator };
  const words = by === "testId" ? "" : normalized((by === "role" ? name : wanted) ?? "");
  if (!words) return candidates;
  const named = candidates.map((element) => {
    const names = by === "placeholder" ? [element.getAttribute("placeholder") ?? ""] : namesOf(element);
    return { element, names: names.map(normalized) };
  });
  const exact = named.filter(({ names }) => names.includes(words));
  const fit =
    exact.length > 0 ? exact : named.filter(({ names }) => names.some((each) => each.includes(words)));
  const found = fit.map(({ element }) => element);
  return exact.length > 0 || by !== "text" ? found : withPlainElements(found, words);
}

/** The days of a calendar and the rows of a list often leave their clicks to what holds them. */
function withPlainElements(found: Element[], words: string): Element[] {
  const plain = plainElements(words);
  const precise = found.flatMap((element) => {
    const held = isControl(element) ? [] : plain.filter((each) => element.contains(each));
    return held.length > 0 ? held : element;
  });
  return precise.length > 0 ? [...new Set(precise)] : plain;
}

function told(elements: Element[]): string {
  const lines = describe(elements.slice(0, MOST_TOLD));
  return [...lines, ...(elements.length > MOST_TOLD ? ["…"] : [])].map((line) => `- ${line}`).join("\n");
}

function candidatesFor({ by, wanted }: SemanticLocator): Element[] {
  if (by === "text") return interactiveElements(document);
  if (by !== "role" && by !== "testId")
    // Many sites draw their lists to choose from themselves.
    return interactiveElements(document).filter((each) => isField(each) || roleOf(each) === "combobox");
  const role = canonicalRole(wanted);
  const isMeant = (element: Element) =>
    by === "role" ? roleOf(element) === role : element.getAttribute("data-testid") === wanted;
  return elementsIn(document).filter((element) => isMeant(element) && isShown(element));
}

/** Text that is pressed though nothing shows that it can be, as in many lists of suggestions. */
function plainElements(wanted: string): Element[] {
  // Quick to ask, but also what scripts say, and what is hidden.
  const holders = elementsIn(document).filter((element) => normalized(element.textContent).includes(wanted));
  const shown = holders
    .filter(isVisible)
    .map((element) => ({ element, text: normalized(renderedText(element)) }))
    .filter(({ text }) => text.includes(wanted));
  const exact = shown.filter(({ text }) => text === wanted);
  return (exact.length > 0 ? exact : shown).map(({ element }) => element);
}

/** Of elements in each other the innermost, and of links to one address the first. */
function distinct(elements: Element[]): Element[] {
  const innermost = elements.filter(
    (element) => !elements.some((other) => other !== element && element.contains(other)),
  );
  const addresses = new Set<string>();
  return innermost.filter((element) => {
    const { href } = element as HTMLAnchorElement;
    if (!href) return true;
    return addresses.size < addresses.add(href).size;
  });
}

/** Forms mark what must be filled in. */
function normalized(text: string): string {
  return oneLine(text)
    .toLowerCase()
    .replace(/^[\s*]+|[\s*:：]+$/g, "");
}
