import { h, keepFocusOnPress, place } from "../dom/elements.ts";
import type { Track } from "../layout/Track.ts";

/**
 * The longest range that a scrollbar scrolls, in pixels. Browsers cut off elements at some 33 million device pixels, so
 * in a longer sheet one pixel of the bar stands for several.
 */
const LONGEST_SCROLL = 8_000_000;
/** The length, in pixels, that each scrollbar leaves free at its end, where the two would meet. */
const CORNER = 16;

/** A native scrollbar of the browser. It asks the sheet to scroll, and then stands where the sheet really is. */
export class Scrollbar {
  readonly el: HTMLElement;
  readonly #content = h("div", "");
  readonly #vertical: boolean;
  #fitted = { area: 0, maxScroll: 0 };
  /** The sheet's scroll offset that the bar shows at present. */
  #offset = 0;
  /** Where `follow` has put the bar. The scroll event that this causes is ignored: the user has not scrolled. */
  #placed: number | undefined;

  constructor(vertical: boolean, onMove: (offset: number) => void) {
    this.#vertical = vertical;
    const classes = `scrollbar ${vertical ? "vertical" : "horizontal"}`;
    this.el = h("div", classes, { tabindex: -1, "aria-hidden": "true", hidden: "" }, this.#content);
    keepFocusOnPress(this.el);
    this.el.addEventListener("scroll", () => {
      const position = this.#position;
      if (position === this.#placed) return;
      this.#placed = undefined;
      const { maxScroll } = this.#fitted;
      this.#offset =
        position >= this.#range - 1 ? maxScroll : Math.round((position * maxScroll) / this.#range);
      onMove(this.#offset);
    });
  }

  /** Makes `follow` set the bar again. The browser resets it when the grid is taken out of the page and put back. */
  refit(): void {
    this.#fitted = { area: 0, maxScroll: 0 };
  }

  follow({ area, header, maxScroll, scroll }: Track): void {
    const isFitted = area === this.#fitted.area && maxScroll === this.#fitted.maxScroll;
    if (isFitted && scroll === this.#offset) return;
    if (!isFitted) {
      this.#fitted = { area, maxScroll };
      this.el.hidden = maxScroll === 0;
      const length = Math.max(area - CORNER, 1);
      place(this.el, this.#vertical ? { top: header, height: length } : { left: header, width: length });
      const content = length + this.#range;
      place(this.#content, this.#vertical ? { width: 1, height: content } : { width: content, height: 1 });
    }
    this.#offset = scroll;
    this.el[this.#vertical ? "scrollTop" : "scrollLeft"] = maxScroll && (scroll * this.#range) / maxScroll;
    this.#placed = this.#position;
  }

  get #range(): number {
    return Math.min(this.#fitted.maxScroll, LONGEST_SCROLL);
  }

  get #position(): number {
    return this.#vertical ? this.el.scrollTop : this.el.scrollLeft;
  }
}
