import { elementsIn, isVisible, parentOf } from "./elements.ts";

const ROLES = [
  ...["button", "link", "tab", "option", "treeitem", "switch", "checkbox", "radio", "slider"],
  ...["menuitem", "menuitemcheckbox", "menuitemradio", "combobox", "textbox", "searchbox", "spinbutton"],
];
const CONTROLS = [
  ...["a[href]", "button", "input:not([type=hidden])", "textarea", "select", "summary"],
  ...["[contenteditable]:not([contenteditable=false])", ...ROLES.map((role) => `[role=${role}]`)],
].join();
/** The last two are often on a whole dialog or page. */
const INTERACTIVE = `${CONTROLS}, [tabindex], [onclick]`;

/** What a user can press or fill in there. */
export function interactiveElements(root: ParentNode): Element[] {
  return elementsIn(root).filter((element) => mayBeUsed(element) && isShown(element));
}

/** Quick to ask of what says so itself, whether or not it is shown. */
export function mayBeUsed(element: Element): boolean {
  return element.matches(INTERACTIVE) || (isVisible(element) && isPressed(element));
}

export function isControl(element: Element): boolean {
  return element.matches(CONTROLS);
}

/** Boxes to tick are often hidden behind a drawn one, within their label. */
export function isShown(element: Element): boolean {
  if (isVisible(element)) return true;
  const { labels } = element as HTMLInputElement;
  return element.matches("[type=checkbox], [type=radio]") && [...(labels ?? [])].some(isVisible);
}

/** Many pages make their buttons and suggestions of elements that say nothing of it. */
function isPressed(element: Element): boolean {
  const parent = parentOf(element);
  if (!parent || element.localName === "label") return false;
  const isPointed =
    (element as HTMLElement).onclick ||
    (getComputedStyle(element).cursor === "pointer" && getComputedStyle(parent).cursor !== "pointer");
  if (!isPointed && !(element.localName === "li" && isFloating(parent))) return false;
  return !element.closest(CONTROLS) && !element.querySelector(CONTROLS);
}

/** As the list is that opens below a field. */
function isFloating(list: Element): boolean {
  return [list, parentOf(list)].some(
    (each) => each && /^(absolute|fixed)$/.test(getComputedStyle(each).position),
  );
}
