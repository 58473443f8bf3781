import { isElementReference, REFERENCE_ATTRIBUTE } from "../../shared/pageAutomation.ts";

/** In the order of the page, with what open shadow roots hold. An element comes before those in it. */
export function elementsIn(root: ParentNode): Element[] {
  const own = root instanceof Element ? [root] : [];
  const all = [...own, ...root.querySelectorAll("*")];
  // Most pages have none, and many elements.
  if (!all.some(({ shadowRoot }) => shadowRoot)) return all;
  return all.flatMap((element) =>
    element.shadowRoot ? [element, ...elementsIn(element.shadowRoot)] : element,
  );
}

export function parentOf(element: Element): Element | null {
  return element.parentElement ?? (element.getRootNode() as Partial<ShadowRoot>).host ?? null;
}

export function findElement(selector: string): Element | null {
  const reference = isElementReference(selector) && selector.replace("@", "").toLowerCase();
  const query = reference ? `[${REFERENCE_ATTRIBUTE}="${reference}"]` : selector;
  const outside = document.querySelectorAll(query);
  // A page that copies a row copies its reference too, which says no longer which one was meant.
  if (reference && outside.length > 1) return null;
  if (outside[0]) return outside[0];
  for (const { shadowRoot } of elementsIn(document)) {
    const inside = shadowRoot?.querySelector(query);
    if (inside) return inside;
  }
  return null;
}

export function requireElement(selector: string, failure = `Element not found: ${selector}`): Element {
  const element = findElement(selector);
  if (!element) throw new Error(failure);
  return element;
}

export function isVisible(element: Element): boolean {
  const { width, height } = element.getBoundingClientRect();
  return width > 0 && height > 0 && element.checkVisibility({ checkVisibilityCSS: true });
}

export function isChecked(element: Element): boolean {
  return (element as HTMLInputElement).checked === true || element.ariaChecked === "true";
}

export function isEnabled(element: Element): boolean {
  return !element.matches(":disabled") && element.ariaDisabled !== "true";
}

/** What the user reads there, also in open shadow roots. Empty for what is not drawn. */
export function renderedText(element: Element | null | undefined): string {
  if (!element) return "";
  // biome-ignore lint/performance/useDomNodeTextContent: the agent is to read what the user sees
  if (!holdsShadow(element)) return (element as HTMLElement).innerText ?? "";
  return composedText(element)
    .replace(/[^\S\n]+/g, " ")
    .replace(/ ?\n[\n ]*/g, "\n")
    .trim();
}

const isOfShadow = ({ shadowRoot, localName }: Element) => shadowRoot !== null || localName === "slot";
const holdsShadow = (element: Element) =>
  isOfShadow(element) ||
  (element.firstElementChild !== null && [...element.querySelectorAll("*")].some(isOfShadow));

function composedText(node: Node): string {
  if (node instanceof Text) return node.data.replace(/\s+/g, " ");
  if (!(node instanceof Element)) return "";
  const { display } = getComputedStyle(node);
  if (display === "none") return "";
  const given = node instanceof HTMLSlotElement ? node.assignedNodes() : [];
  const text = holdsShadow(node)
    ? [...(given.length > 0 ? given : (node.shadowRoot ?? node).childNodes)].map(composedText).join("")
    : renderedText(node);
  return /^(inline|contents)/.test(display) ? text : `\n${text}\n`;
}

/** What is typed into a password field is nobody's business, the model's included. */
export function shownValue(element: Element): string {
  const { type, value } = element as HTMLInputElement;
  return type === "password" ? "" : String(value || "");
}

export function oneLine(text: string): string {
  return text.trim().replace(/\s+/g, " ");
}

/** The first that says anything. */
export function firstLine(candidates: Iterable<string | null | undefined>): string {
  for (const candidate of candidates) {
    const line = oneLine(candidate ?? "");
    if (line) return line;
  }
  return "";
}

export function centre(element: Element): void {
  element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
}
