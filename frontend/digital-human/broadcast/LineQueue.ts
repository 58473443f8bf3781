import { type Clock, pageClock } from "./Clock.ts";

const EXPECTED_MS_PER_CHARACTER = 120;
/** A Chinese character is a syllable, a letter is not. */
const EXPECTED_MS_PER_LETTER = 50;
const SHORTEST_MS = 1000;
const LONGEST_MS_PER_CHARACTER = 300;
const LONGEST_DELAY_MS = 5000;

/** What saying it takes at least. */
function softSpeechTimeout(text: string): number {
  const letters = text.match(/\p{ASCII}/gu)?.length ?? 0;
  const characters = text.length - letters;
  return Math.max(SHORTEST_MS, characters * EXPECTED_MS_PER_CHARACTER + letters * EXPECTED_MS_PER_LETTER);
}

/** What it can take at most. */
const hardSpeechTimeout = (text: string) => text.length * LONGEST_MS_PER_CHARACTER + LONGEST_DELAY_MS;

/** What the queue needs of the figure. */
export interface Speaker {
  /** Is spoken after whatever was given before it. */
  speak(text: string): void;
  stopSpeaking(): void;
  /** Calls when all that was given has been spoken, if the figure tells at all. */
  onBroadcastFinish(listener: () => void): () => void;
}

interface LineQueueOptions {
  speaker: Speaker;
  clock?: Clock | undefined;
  /** Another line is being said, or another number of them waits. */
  onChange?: () => void;
}

interface Line {
  text: string;
  /** Tells whoever has given the line whether it was said. */
  settle: (wasSaid: boolean) => void;
}

interface SpokenLine extends Line {
  /** As much time has passed as saying it takes. */
  isDue: boolean;
  /** The figure has told its end. */
  isReported: boolean;
  cancelTimers: () => void;
}

/**
 * Hands the figure one line at a time. A line ends when the figure says so, but not before the time that it takes at
 * least; where nothing is reported, it ends after the longest time that it can take.
 */
export class LineQueue {
  readonly #speaker: Speaker;
  readonly #clock: Clock;
  readonly #options: LineQueueOptions;
  readonly #stopListening: () => void;
  #waiting: Line[] = [];
  #spoken: SpokenLine | undefined;
  #isHeld = false;
  #lastSpeechAt: number;

  constructor(options: LineQueueOptions) {
    const { speaker, clock = pageClock } = options;
    this.#options = options;
    this.#speaker = speaker;
    this.#clock = clock;
    this.#lastSpeechAt = clock.now();
    this.#stopListening = speaker.onBroadcastFinish(() => this.#noteReport());
  }

  /** What is being said. */
  get line(): string | undefined {
    return this.#spoken?.text;
  }

  /** Lines that wait or are being said. */
  get count(): number {
    return this.#waiting.length + (this.#spoken ? 1 : 0);
  }

  /** For how long nothing has been said or was to be said. */
  get silentForMs(): number {
    return this.count > 0 ? 0 : this.#clock.now() - this.#lastSpeechAt;
  }

  /** Resolves when the line has been said, or with false when it won't be: a repetition, or nobody may speak. */
  say(text: string): Promise<boolean> {
    this.#lastSpeechAt = this.#clock.now();
    const line = text.trim();
    if (this.#isHeld || !line || line === this.#waiting.at(-1)?.text) return Promise.resolve(false);
    return new Promise((settle) => {
      this.#waiting.push({ text: line, settle });
      if (this.#spoken) this.#options.onChange?.();
      else this.#sayNext();
    });
  }

  /** Ahead of all that waits, also while the queue is held. */
  sayNow(text: string): Promise<boolean> {
    const line = text.trim();
    if (!line) return Promise.resolve(false);
    return new Promise((settle) => {
      // The figure finishes what it is saying first, so that line still counts as said.
      this.#end(true);
      this.#speak({ text: line, settle });
    });
  }

  /** Silence at once; until `release` only `sayNow` is heard. */
  hold(): void {
    this.#isHeld = true;
    this.dropWaiting();
    this.#end(false);
    this.#speaker.stopSpeaking();
    this.#options.onChange?.();
  }

  release(): void {
    this.#isHeld = false;
  }

  /** The next line follows at once, if this is the one that is being said. */
  breakOff(text: string): void {
    if (this.line !== text.trim()) return;
    this.#end(false);
    this.#speaker.stopSpeaking();
    this.#sayNext();
  }

  /** What is being said runs out. */
  dropWaiting(): void {
    const dropped = this.#waiting;
    this.#waiting = [];
    for (const { settle } of dropped) settle(false);
    if (dropped.length > 0) this.#options.onChange?.();
  }

  dispose(): void {
    this.#stopListening();
    this.hold();
  }

  #sayNext(): void {
    const next = this.#waiting.shift();
    if (next) this.#speak(next);
    else this.#options.onChange?.();
  }

  #speak({ text, settle }: Line): void {
    const cancelExpected = this.#clock.after(softSpeechTimeout(text), () => {
      line.isDue = true;
      if (line.isReported) this.#moveOn();
    });
    const cancelLongest = this.#clock.after(hardSpeechTimeout(text), () => this.#moveOn());
    const line: SpokenLine = {
      text,
      settle,
      isDue: false,
      isReported: false,
      cancelTimers() {
        cancelExpected();
        cancelLongest();
      },
    };
    this.#spoken = line;
    this.#lastSpeechAt = this.#clock.now();
    this.#options.onChange?.();
    this.#speaker.speak(text);
  }

  #noteReport(): void {
    if (!this.#spoken) return;
    this.#spoken.isReported = true;
    if (this.#spoken.isDue) this.#moveOn();
  }

  #moveOn(): void {
    this.#end(true);
    this.#sayNext();
  }

  #end(wasSaid: boolean): void {
    const line = this.#spoken;
    if (!line) return;
    this.#spoken = undefined;
    this.#lastSpeechAt = this.#clock.now();
    line.cancelTimers();
    line.settle(wasSaid);
  }
}
