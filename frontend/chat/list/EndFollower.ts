/** The list has to be this many pixels taller than its visible part before a button offers to scroll to its end. */
const SCROLL_BUTTON_MIN_OVERFLOW = 400;
/** The list follows its end again when the reader scrolls to within this many pixels of it. */
const REJOIN_DISTANCE = 24;

export interface EndFollowerElements {
  /** The element that scrolls. */
  container: HTMLElement;
  /** The element with the messages, which grows inside the container. */
  content: HTMLElement;
  /** The element that covers the container's lower edge. The content ends above it. */
  overlay: HTMLElement;
}

export interface ScrollState {
  isAtBottom: boolean;
  hasOverflow: boolean;
}

/** Events with which a reader scrolls the list himself. */
const SCROLLING_INPUT = ["wheel", "touchmove", "pointerdown", "keydown"];

/** Keeps a list at its end, however it grows, until the reader scrolls up. */
export class EndFollower {
  readonly #elements: EndFollowerElements;
  readonly #onChange: (state: ScrollState) => void;
  readonly #listening = new AbortController();
  readonly #observer = new ResizeObserver(() => this.#settle());
  #state: ScrollState = { isAtBottom: true, hasOverflow: false };
  #scrollTop = 0;
  #scrollHeight = 0;
  #isReaderScrolling = false;
  #pin: object | undefined;
  #isLeaving = false;

  constructor(elements: EndFollowerElements, onChange: (state: ScrollState) => void) {
    this.#elements = elements;
    this.#onChange = onChange;
    const { container, content } = elements;
    const { signal } = this.#listening;
    container.addEventListener("scroll", this.#onScroll, { signal, passive: true });
    for (const type of ["scrollend", ...SCROLLING_INPUT])
      container.addEventListener(type, this.#onInput, { signal, passive: true });
    content.addEventListener("click", this.#onClick, { signal });
    for (const element of Object.values(elements)) this.#observer.observe(element);
    this.#anchorRows();
    this.#settle();
  }

  stop(): void {
    this.#listening.abort();
    this.#observer.disconnect();
  }

  scrollToBottom(): void {
    this.#change({ isAtBottom: true });
    this.#settle();
  }

  /** Stops following the end, because the reader jumps to another place in the list. */
  leaveEnd(): void {
    this.#pin = undefined;
    this.#change({ isAtBottom: false });
    // A scroll event from the last step to the end may still arrive. It must not look as if the reader had come back to
    // the end.
    this.#isLeaving = true;
    requestAnimationFrame(() => {
      this.#isLeaving = false;
    });
  }

  /** Scrolls to the end and stays there, whatever the reader does, until the latest pin is released. */
  pin(): () => void {
    const pin = {};
    this.#pin = pin;
    this.scrollToBottom();
    return () => {
      if (this.#pin === pin) this.#pin = undefined;
    };
  }

  /**
   * Scrolls to the end again if the list follows it. The `ResizeObserver` calls this before the page is painted, so
   * that nobody sees the list away from its end.
   */
  #settle(): void {
    const { container, content, overlay } = this.#elements;
    const inset = `${overlay.offsetHeight}px`;
    if (content.style.paddingBottom !== inset) content.style.paddingBottom = inset;
    if (this.#state.isAtBottom) container.scrollTop = container.scrollHeight;
    this.#scrollTop = container.scrollTop;
    this.#scrollHeight = container.scrollHeight;
    const hasOverflow = container.scrollHeight - container.clientHeight > SCROLL_BUTTON_MIN_OVERFLOW;
    this.#change({ hasOverflow });
  }

  readonly #onInput = ({ type }: Event) => {
    this.#isReaderScrolling = type !== "scrollend";
  };

  readonly #onScroll = () => {
    const { scrollTop, scrollHeight } = this.#elements.container;
    const hasMovedUp = scrollTop < this.#scrollTop;
    const distance = this.#distanceToEnd();
    this.#scrollTop = scrollTop;
    // When rows get shorter, the browser scrolls the list up too. That does not mean that the reader has left the end.
    const isByLayout = scrollHeight !== this.#scrollHeight && !this.#isReaderScrolling;
    if (hasMovedUp && distance > 1) {
      if (this.#pin || isByLayout) this.#settle();
      else this.#change({ isAtBottom: false });
    } else if (distance <= REJOIN_DISTANCE && !this.#isLeaving) this.#change({ isAtBottom: true });
  };

  /** A reader who unfolds something wants to read it, so the list stops following its end. */
  readonly #onClick = ({ target }: MouseEvent) => {
    if (!(target as Element).closest('[aria-expanded="false"]')) return;
    // Measure in the next frame, when the element is unfolded but the list has not scrolled to its new end yet.
    requestAnimationFrame(() => {
      if (!this.#pin && this.#distanceToEnd() > REJOIN_DISTANCE) this.#change({ isAtBottom: false });
    });
  };

  #distanceToEnd(): number {
    const { scrollTop, scrollHeight, clientHeight } = this.#elements.container;
    return scrollHeight - clientHeight - scrollTop;
  }

  #change(changes: Partial<ScrollState>): void {
    const state = { ...this.#state, ...changes };
    const { isAtBottom, hasOverflow } = this.#state;
    if (state.isAtBottom === isAtBottom && state.hasOverflow === hasOverflow) return;
    this.#state = state;
    this.#anchorRows();
    this.#onChange(state);
  }

  /**
   * Lets the browser keep the visible rows in place when others change, but not while the list follows its end: the two
   * would work against each other.
   */
  #anchorRows(): void {
    this.#elements.container.style.overflowAnchor = this.#state.isAtBottom ? "none" : "auto";
  }
}
