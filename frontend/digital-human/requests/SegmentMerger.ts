import { type Clock, pageClock } from "../broadcast/Clock.ts";

/**
 * How long to wait for more after an utterance. Half a second is enough: an utterance ends only after a pause of more
 * than a second, and while somebody speaks the request is kept open anyway.
 */
const MERGE_WINDOW_MS = 500;
const MERGE_MAX_COUNT = 5;

/** Joins the pieces in which speech was recognised into one request. */
export class SegmentMerger {
  readonly #onRequest: (text: string) => void;
  readonly #clock: Clock;
  #segments: string[] = [];
  #isSpoken = false;
  #cancelTimer = () => {};

  constructor(onRequest: (text: string) => void, clock: Clock = pageClock) {
    this.#onRequest = onRequest;
    this.#clock = clock;
  }

  /** All pieces that have been collected for the present request. */
  get text(): string {
    return this.#segments.join(" ").trim();
  }

  /** Adds a piece of a request. After a spoken piece more may follow; a typed text completes the request at once. */
  add(segment: string, isTyped = false): void {
    this.#segments.push(segment.trim());
    if (isTyped || this.#segments.length >= MERGE_MAX_COUNT) this.#flush();
    else this.#wait();
  }

  /** To be called when somebody begins or stops speaking. A request is not complete while somebody speaks. */
  setSpoken(isSpoken: boolean): void {
    this.#isSpoken = isSpoken;
    if (this.#segments.length > 0) this.#wait();
  }

  /** Forgets the pieces that have been collected. */
  clear(): void {
    this.#cancelTimer();
    this.#segments = [];
  }

  #wait(): void {
    this.#cancelTimer();
    if (!this.#isSpoken) this.#cancelTimer = this.#clock.after(MERGE_WINDOW_MS, () => this.#flush());
  }

  #flush(): void {
    const { text } = this;
    this.clear();
    this.#onRequest(text);
  }
}
