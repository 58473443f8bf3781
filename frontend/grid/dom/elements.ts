import type { Rect } from "../layout/SheetLayout.ts";

type Attributes = Record<string, string | number | undefined>;

export const cssClass = (name: string) => `tavo-grid-${name}`;

/** Makes an element. Each of its classes gets the grid's prefix, and texts are never read as markup. */
export function h<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  classes: string,
  attributes: Attributes = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (classes) element.className = classes.split(" ").map(cssClass).join(" ");
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== undefined) element.setAttribute(name, String(value));
  }
  element.append(...children);
  return element;
}

export function button(
  classes: string,
  attributes: Attributes,
  onClick: (event: MouseEvent) => void,
  ...children: (Node | string)[]
): HTMLButtonElement {
  const element = h("button", classes, { type: "button", ...attributes }, ...children);
  element.addEventListener("click", onClick);
  return element;
}

export function textInput(classes: string, label: string, attributes: Attributes = {}): HTMLInputElement {
  const plain = { type: "text", spellcheck: "false", autocomplete: "off" };
  return h("input", classes, { ...plain, "aria-label": label, ...attributes });
}

export function mark(element: Element, name: string, on: boolean): void {
  element.classList.toggle(cssClass(name), on);
}

export function place(element: HTMLElement, rect: Partial<Rect>): void {
  for (const side of ["left", "top", "width", "height"] as const) {
    if (rect[side] !== undefined) element.style[side] = `${rect[side]}px`;
  }
}

/** A press inside the element leaves the keyboard focus where it is, except on a text field. */
export function keepFocusOnPress(element: HTMLElement): void {
  element.addEventListener("mousedown", (event) => {
    if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
  });
}

/** Whether an input method, such as one for Chinese, is using this key. The grid then leaves it alone. */
export const isComposing = (event: KeyboardEvent) => event.isComposing || event.keyCode === 229;

let lastId = 0;
export const uniqueId = () => cssClass(`id-${++lastId}`);
