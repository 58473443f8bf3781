import { ANCHOR_ATTRIBUTE } from "../list/SemanticScrollAnchorController.ts";
import {
  HIDDEN_RAIL,
  layoutOverviewMarkers,
  type OverviewRailState,
  type RowOffset,
} from "./markerLayout.ts";

const MIN_VIEWPORT_WIDTH_PX = 640;
const MIN_OVERFLOW_PX = 120;
const READING_LINE_RATIO = 0.3;
/**
 * The turn that the reading line crosses counts as the one being read. The line is at most this far below the list's
 * upper edge. That is less than the height of any turn, so after a jump to a turn the line crosses this turn, not the
 * next.
 */
const READING_LINE_MAX_PX = 96;
const NAV_TOP_GAP_PX = 8;

interface RailElements {
  /** The element that scrolls the list. */
  viewport: HTMLElement;
  /** The element whose children are the rows. */
  content: HTMLElement;
  rail: HTMLElement;
}

/** Reports which turn the reader has scrolled to, and scrolls to a turn that he chooses. */
export class RailTracker {
  readonly #elements: RailElements;
  readonly #onChange: (state: OverviewRailState) => void;
  readonly #observer = new ResizeObserver(() => this.#remeasure());
  #turnIds: ReadonlySet<string> = new Set();
  /** Where each turn begins. Scrolling does not change that, so it is measured again only when a size has changed. */
  #rows: RowOffset[] | undefined;
  #activeIndex = -1;
  #signature = "";
  #frame = 0;
  #jump = new AbortController();

  constructor(elements: RailElements, onChange: (state: OverviewRailState) => void) {
    this.#elements = elements;
    this.#onChange = onChange;
    elements.viewport.addEventListener("scroll", this.#schedule, { passive: true });
    for (const element of Object.values(elements)) this.#observer.observe(element);
  }

  stop(): void {
    this.#elements.viewport.removeEventListener("scroll", this.#schedule);
    this.#observer.disconnect();
    this.#jump.abort();
    cancelAnimationFrame(this.#frame);
  }

  setTurns(ids: readonly string[]): void {
    this.#turnIds = new Set(ids);
    this.#remeasure();
  }

  jumpTo(id: string): void {
    const { viewport, content } = this.#elements;
    this.#jump.abort();
    const row = content.querySelector(`:scope > [${ANCHOR_ATTRIBUTE}="${CSS.escape(id)}"]`);
    if (!row) return;
    const target = () => {
      const offset = row.getBoundingClientRect().top - content.getBoundingClientRect().top;
      return Math.min(Math.max(offset - NAV_TOP_GAP_PX, 0), viewport.scrollHeight - viewport.clientHeight);
    };
    if (Math.abs(target() - viewport.scrollTop) < 1) return;
    this.#jump = new AbortController();
    const { signal } = this.#jump;
    // During the scrolling, turns can change their height, and older ones can be added above. So correct the place at
    // the end.
    viewport.addEventListener("scrollend", () => row.isConnected && viewport.scrollTo({ top: target() }), {
      once: true,
      signal,
    });
    // If the reader scrolls himself before the jump has ended, do not take him back to its target.
    for (const type of ["wheel", "pointerdown", "keydown"]) {
      addEventListener(type, () => this.#jump.abort(), { signal, passive: true });
    }
    const isCalm = matchMedia("(prefers-reduced-motion: reduce)").matches;
    viewport.scrollTo({ top: target(), behavior: isCalm ? "instant" : "smooth" });
  }

  #remeasure(): void {
    this.#rows = undefined;
    this.#schedule();
  }

  readonly #schedule = () => {
    this.#frame ||= requestAnimationFrame(() => {
      this.#frame = 0;
      this.#measure();
    });
  };

  #measure(): void {
    const { viewport, rail } = this.#elements;
    const isUnchanged = this.#rows !== undefined;
    this.#rows ??= this.#isWorthShowing() ? this.#readRows() : [];
    const readingLine =
      viewport.scrollTop + Math.min(viewport.clientHeight * READING_LINE_RATIO, READING_LINE_MAX_PX);
    const activeIndex = Math.max(
      0,
      this.#rows.findLastIndex(({ offset }) => offset <= readingLine),
    );
    if (isUnchanged && activeIndex === this.#activeIndex) return;
    this.#activeIndex = activeIndex;
    const state =
      this.#rows.length > 0
        ? layoutOverviewMarkers(this.#rows, activeIndex, viewport.scrollHeight, rail.clientHeight)
        : HIDDEN_RAIL;
    const signature = JSON.stringify(state);
    if (signature === this.#signature) return;
    this.#signature = signature;
    this.#onChange(state);
  }

  #isWorthShowing(): boolean {
    const { viewport, rail } = this.#elements;
    return (
      rail.clientHeight > 0 &&
      viewport.offsetWidth >= MIN_VIEWPORT_WIDTH_PX &&
      this.#turnIds.size >= 2 &&
      viewport.scrollHeight - viewport.clientHeight > MIN_OVERFLOW_PX
    );
  }

  /**
   * Measures only the rows, not what is inside them: that would force the browser to lay out turns that are out of
   * sight.
   */
  #readRows(): RowOffset[] {
    const { content } = this.#elements;
    const { top } = content.getBoundingClientRect();
    return [...content.children].flatMap((row) => {
      const id = row.getAttribute(ANCHOR_ATTRIBUTE);
      return id && this.#turnIds.has(id) ? { id, offset: row.getBoundingClientRect().top - top } : [];
    });
  }
}
