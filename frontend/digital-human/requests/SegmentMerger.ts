import { type Clock, pageClock } from "../broadcast/Clock.ts";

/** A pause ends an utterance after more than a second, and whoever has gone on by then is waited for anyway. */
const MERGE_WINDOW_MS = 500;
const MERGE_MAX_COUNT = 5;

/** Makes one request of what was recognised in pieces. */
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

  /** All that has been collected. */
  get text(): string {
    return this.#segments.join(" ").trim();
  }

  /** Nothing follows what was typed. */
  add(segment: string, isTyped = false): void {
    this.#segments.push(segment.trim());
    if (isTyped || this.#segments.length >= MERGE_MAX_COUNT) this.#flush();
    else this.#wait();
  }

  /** Somebody has begun to speak, or ended: a request is not over while he goes on with it. */
  setSpoken(isSpoken: boolean): void {
    this.#isSpoken = isSpoken;
    if (this.#segments.length > 0) this.#wait();
  }

  /** Forgets what has been collected. */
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
