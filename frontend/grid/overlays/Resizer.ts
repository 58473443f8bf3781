import type { Actions } from "../actions.ts";
import type { Dimension } from "../cells/CellRange.ts";
import { button, h, keepFocusOnPress, place } from "../dom/elements.ts";
import { icon } from "../dom/icons.ts";
import type { Lifetime } from "../dom/Lifetime.ts";
import type { Rect } from "../layout/SheetLayout.ts";
import { t } from "../texts/locale.ts";

const STRIP = 5;

export interface ResizerTarget {
  index: number;
  /** The header cell, in view coordinates. */
  rect: Rect;
  minimum: number;
  /** Whether rows or columns just before this header cell are hidden, so that a button to show them is needed. */
  canUnhide: boolean;
}

/** The handle with which the user resizes the row or column whose header is under the pointer. */
export class Resizer {
  readonly el: HTMLElement;
  readonly #isRow: boolean;
  readonly #strip = h("div", "resizer-hover");
  readonly #guide = h("div", "resizer-line", { hidden: "" });
  readonly #unhide: HTMLElement;
  #target: ResizerTarget | undefined;

  constructor(lifetime: Lifetime, { report }: Actions, dimension: Dimension) {
    this.#isRow = dimension === "row";
    const unhide = () => {
      if (this.#target) report({ type: "unhide", dimension, before: this.#target.index });
      this.show(undefined);
    };
    const name = t("label.unhide");
    this.#unhide = button("resizer-unhide", { "aria-label": name, title: name }, unhide, icon("add"));
    this.el = h(
      "div",
      "resizer",
      { "data-dimension": dimension, hidden: "" },
      this.#strip,
      this.#guide,
      this.#unhide,
    );
    keepFocusOnPress(this.el);
    this.#strip.addEventListener("mousedown", (press) => {
      const target = this.#target;
      if (press.button !== 0 || !target) return;
      const along = (event: MouseEvent) => (this.#isRow ? event.clientY : event.clientX);
      const before = this.#isRow ? target.rect.height : target.rect.width;
      const sizeAt = (event: MouseEvent) => Math.max(target.minimum, before + along(event) - along(press));
      this.#guide.hidden = false;
      lifetime.trackPointer(
        (move) => this.#placeEdge(target.rect, sizeAt(move)),
        (release) => {
          this.#guide.hidden = true;
          this.show(undefined);
          if (along(release) === along(press)) return;
          report({ type: "resize", dimension, index: target.index, size: sizeAt(release) });
        },
      );
    });
  }

  /** Hides the handle if there is no target. Does nothing while the user is dragging the handle. */
  show(target: ResizerTarget | undefined): void {
    if (!this.#guide.hidden || target === this.#target) return;
    this.#target = target;
    this.el.hidden = !target;
    if (!target) return;
    const { rect } = target;
    this.#placeEdge(rect, this.#isRow ? rect.height : rect.width);
    this.#unhide.hidden = !target.canUnhide;
    place(this.#unhide, { left: rect.left + 1, top: rect.top + 1 });
  }

  #placeEdge({ left, top, width, height }: Rect, size: number): void {
    if (this.#isRow) {
      place(this.#strip, { left, top: top + size - STRIP, width, height: STRIP });
      place(this.#guide, { top: top + size - 1 });
    } else {
      place(this.#strip, { left: left + size - STRIP, top, width: STRIP, height });
      place(this.#guide, { left: left + size - 1 });
    }
  }
}
