import { isElementReference, REFERENCE_ATTRIBUTE } from "../../shared/pageAutomation.ts";

export function findElement(selector: string): Element | null {
  if (!isElementReference(selector)) return document.querySelector(selector);
  const reference = selector.replace("@", "").toLowerCase();
  const [element, copy] = document.querySelectorAll(`[${REFERENCE_ATTRIBUTE}="${reference}"]`);
  // When a page copies a row, two elements bear the reference, and nobody knows which one was meant.
  return (!copy && element) || null;
}

export function requireElement(selector: string, failure = `Element not found: ${selector}`): Element {
  const element = findElement(selector);
  if (!element) throw new Error(failure);
  return element;
}

export function isVisible(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  // The cheaper test first: it leaves out most of what a page hides.
  if (width === 0 || height === 0) return false;
  const { display, visibility } = getComputedStyle(element);
  return display !== "none" && visibility !== "hidden";
}

export function isChecked(element: Element): boolean {
  return (element as HTMLInputElement).checked === true || element.ariaChecked === "true";
}

export function isEnabled(element: Element): boolean {
  return !element.matches(":disabled") && element.ariaDisabled !== "true";
}

/** Empty for what is not drawn. */
export function renderedText(element: Element | null | undefined): string {
  // biome-ignore lint/performance/useDomNodeTextContent: the agent is to read what the user sees
  return (element as HTMLElement | null | undefined)?.innerText ?? "";
}

/** Empty for password fields: the model must not read passwords. */
export function shownValue(element: Element): string {
  const { type, value } = element as HTMLInputElement;
  return type === "password" ? "" : String(value || "");
}

export function oneLine(text: string): string {
  return text.trim().replace(/\s+/g, " ");
}

/** The first text that is not blank. */
export function firstLine(candidates: Iterable<string | null | undefined>): string {
  for (const candidate of candidates) {
    const line = oneLine(candidate ?? "");
    if (line) return line;
  }
  return "";
}

const rolesOfElements: Record<string, string> = {
  a: "link",
  button: "button",
  input: "textbox",
  textarea: "textbox",
  select: "combobox",
};

/** For elements without a `role`. */
export function roleOfElement(element: Element): string | undefined {
  return rolesOfElements[element.localName];
}

export function centre(element: Element): void {
  element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
}
