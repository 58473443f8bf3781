/*
 * Shows two kinds of short text: a tooltip that waits beside a button, and a notice that empties
 * itself. Both keep one element and the cancel function of their latest timer, so a new text
 * replaces the old one and its timer.
 */
import { h, place } from "../dom/elements.ts";
import type { Lifetime } from "../dom/Lifetime.ts";
import { t } from "../texts/locale.ts";

const TOOLTIP_DELAY_MS = 400;
const NOTICE_MS = 4000;

/** The toolbar's tooltip: a single element, which names whichever button is under the pointer. */
export class Tooltip {
  readonly el = h("div", "tooltip", { popover: "manual", role: "tooltip" });
  readonly #lifetime: Lifetime;
  #cancel = () => {};

  constructor(lifetime: Lifetime) {
    this.#lifetime = lifetime;
  }

  attach(anchor: HTMLElement, text: string): void {
    anchor.addEventListener("mouseenter", () => {
      // Drops a timer still running for another button, so that only the latest one can show its
      // text.
      this.#hide();
      this.#cancel = this.#lifetime.after(TOOLTIP_DELAY_MS, () => this.#show(anchor, text));
    });
    anchor.addEventListener("mouseleave", () => this.#hide());
    anchor.addEventListener("mousedown", () => this.#hide());
  }

  #show(anchor: HTMLElement, text: string): void {
    // These are checked when the delay is over, not on entry, because the button's popup may have
    // opened meanwhile.
    if (text === "" || anchor.closest("[popover]") || anchor.ariaExpanded === "true") return;
    this.el.textContent = text;
    this.el.showPopover();
    const { left, width, bottom } = anchor.getBoundingClientRect();
    // The width can be measured only once the popover is showing. A tooltip 80 wide under a button
    // at 100 with width 30 starts at 75, and near the window's edge it stops 4 pixels short.
    const own = this.el.offsetWidth;
    place(this.el, {
      left: Math.max(4, Math.min(left + (width - own) / 2, innerWidth - own - 4)),
      top: bottom + 6,
    });
  }

  #hide(): void {
    this.#cancel();
    this.el.togglePopover(false);
  }
}

/** Says for a moment why something was refused. */
export class Notice {
  readonly el = h("div", "notice", { role: "status" });
  readonly #lifetime: Lifetime;
  #cancel = () => {};

  constructor(lifetime: Lifetime) {
    this.#lifetime = lifetime;
  }

  show(message: string): void {
    // Without this, the timer of an earlier message would clear the new one too soon.
    this.#cancel();
    this.el.replaceChildren(h("strong", "", {}, t("label.tip")), h("span", "", {}, message));
    this.#cancel = this.#lifetime.after(NOTICE_MS, () => this.el.replaceChildren());
  }
}
