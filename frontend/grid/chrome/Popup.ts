import { button, h, keepFocusOnPress, place } from "../dom/elements.ts";
import { type IconName, icon } from "../dom/icons.ts";
import type { Lifetime } from "../dom/Lifetime.ts";

const WINDOW_MARGIN = 8;
const GAP = 4;

/** Works out where in the window a popup opens, once its size is known. */
type Placement = (size: DOMRect) => { left: number; top: number };

/**
 * A panel in the browser's top layer, so that no narrow panel around the grid cuts it off. A press outside and
 * Escape close it, and the arrow keys walk its buttons.
 */
export class Popup {
  readonly el: HTMLElement;
  readonly #lifetime: Lifetime;
  #opener: HTMLElement | undefined;
  #focusBefore: Element | null = null;
  #stops: (() => void)[] = [];

  constructor(lifetime: Lifetime, classes: string, role: "menu" | "group" | "dialog", label: string) {
    this.#lifetime = lifetime;
    this.el = h("div", `popup ${classes}`, { popover: "manual", role, "aria-label": label });
    keepFocusOnPress(this.el);
  }

  get isOpen(): boolean {
    return this.#stops.length > 0;
  }

  /** To be called when the user presses `opener`: opens the popup beside this button, or closes it. */
  toggleBy(opener: HTMLElement, side: "below" | "above" = "below"): void {
    if (this.isOpen) {
      this.hide();
      return;
    }
    const { left, top, bottom } = opener.getBoundingClientRect();
    this.show(({ height }) => ({ left, top: side === "below" ? bottom + GAP : top - GAP - height }));
    this.#opener = opener;
    opener.ariaExpanded = "true";
  }

  show(placement: Placement): void {
    this.hide();
    this.#focusBefore = document.activeElement;
    const { el } = this;
    place(el, { left: 0, top: 0 });
    el.style.maxHeight = `${innerHeight - 2 * WINDOW_MARGIN}px`;
    el.showPopover();
    const size = el.getBoundingClientRect();
    const { left, top } = placement(size);
    const inside = (start: number, room: number) =>
      Math.max(WINDOW_MARGIN, Math.min(start, room - WINDOW_MARGIN));
    place(el, { left: inside(left, innerWidth - size.width), top: inside(top, innerHeight - size.height) });
    const watchOutside = ({ target }: Event) => {
      const isOwn = target instanceof Node && (el.contains(target) || this.#opener?.contains(target));
      if (!isOwn) this.hide();
    };
    this.#stops = [
      this.#lifetime.listen("pointerdown", watchOutside),
      this.#lifetime.listen("wheel", watchOutside),
      this.#lifetime.listen("focusin", watchOutside),
      this.#lifetime.listen("keydown", (event) => this.#onKey(event)),
    ];
  }

  hide(): void {
    if (!this.isOpen) return;
    for (const stop of this.#stops.splice(0)) stop();
    const before = this.#focusBefore;
    if (this.el.contains(document.activeElement) && before instanceof HTMLElement)
      before.focus({ preventScroll: true });
    this.el.hidePopover();
    if (this.#opener) this.#opener.ariaExpanded = "false";
    this.#opener = undefined;
  }

  #onKey(event: KeyboardEvent): void {
    const { el } = this;
    if (el.querySelector(":popover-open")) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const focused = document.activeElement;
    if (event.key === "Escape") {
      this.hide();
    } else if (step && focused?.role !== "listbox") {
      const buttons = [...el.querySelectorAll<HTMLElement>("button:enabled")].filter((each) =>
        each.checkVisibility(),
      );
      const from = buttons.indexOf(focused as HTMLElement);
      buttons.at(from < 0 ? Math.min(step, 0) : (from + step) % buttons.length)?.focus();
    } else {
      // If the focus is outside the popup, the key acts on the cells behind it. So close the popup.
      if (!el.contains(focused) && focused !== this.#opener) this.hide();
      return;
    }
    event.preventDefault();
    event.stopPropagation();
  }
}

export interface MenuEntry {
  title: string;
  icon?: IconName;
  /** Shown at the right end of the entry: a keyboard shortcut, or a sample of a number format. */
  label?: string;
  disabled?: boolean;
  /** Whether this is the present choice. Only for alternatives, such as font sizes; commands leave it undefined. */
  checked?: boolean;
  font?: string;
  choose(): void;
}

/** A popup with groups of entries. They are made anew each time it opens, because what is allowed may have changed. */
export class Menu extends Popup {
  readonly #entries: () => MenuEntry[][];

  constructor(lifetime: Lifetime, classes: string, label: string, entries: () => MenuEntry[][]) {
    super(lifetime, classes, "menu", label);
    this.#entries = entries;
  }

  override show(placement: Placement): void {
    const groups = this.#entries().map((group) => group.map((entry) => this.#row(entry)));
    this.el.replaceChildren(...groups.flatMap((rows, place) => (place > 0 ? [divider(), ...rows] : rows)));
    super.show(placement);
  }

  #row({ title, icon: glyph, label, disabled = false, checked, font, choose }: MenuEntry): HTMLElement {
    const role = checked === undefined ? "menuitem" : "menuitemradio";
    const text = h("span", "entry-title", {}, title);
    if (font) text.style.fontFamily = JSON.stringify(font);
    const onClick = () => {
      this.hide();
      choose();
    };
    const row = button("entry", { role, "aria-checked": checked?.toString() }, onClick, text);
    if (glyph) row.prepend(icon(glyph));
    if (label) row.append(h("span", "entry-label", {}, label));
    row.disabled = disabled;
    return row;
  }
}

export const divider = () => h("hr", "divider");
