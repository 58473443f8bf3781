import { type Clock, pageClock } from "./Clock.ts";

const EXPECTED_MS_PER_CHARACTER = 120;
/** Less than for a Chinese character, which is a whole syllable. */
const EXPECTED_MS_PER_LETTER = 50;
const SHORTEST_MS = 1000;
const LONGEST_MS_PER_CHARACTER = 300;
const LONGEST_DELAY_MS = 5000;

/** The shortest time that saying the text can take. */
function softSpeechTimeout(text: string): number {
  const letters = text.match(/\p{ASCII}/gu)?.length ?? 0;
  const characters = text.length - letters;
  return Math.max(SHORTEST_MS, characters * EXPECTED_MS_PER_CHARACTER + letters * EXPECTED_MS_PER_LETTER);
}

/** The longest time that saying the text can take. */
const hardSpeechTimeout = (text: string) => text.length * LONGEST_MS_PER_CHARACTER + LONGEST_DELAY_MS;

/** What the queue needs of the avatar. */
export interface Speaker {
  /** Says a text after everything that was given before. */
  speak(text: string): void;
  stopSpeaking(): void;
  /** Calls the listener when all texts given to `speak` have been spoken. The avatar may fail to report this. */
  onBroadcastFinish(listener: () => void): () => void;
}

interface LineQueueOptions {
  speaker: Speaker;
  clock?: Clock | undefined;
  /** Called when another line is being said or the number of waiting lines has changed. */
  onChange?: () => void;
}

interface Line {
  text: string;
  /** Tells the caller of `say` whether the line was said. */
  settle: (wasSaid: boolean) => void;
}

interface SpokenLine extends Line {
  /**
   * Enough time has passed for the line to have been said. Before that, a report that the avatar has finished does not
   * end the line.
   */
  isDue: boolean;
  /** The avatar has reported that it has finished speaking. */
  isReported: boolean;
  cancelTimers: () => void;
}

/**
 * Hands the avatar one line at a time. A line ends when the avatar reports so, but never before the shortest time that
 * saying it can take. If no report comes, it ends after the longest time that it can take.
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

  /** The line that is being said. */
  get line(): string | undefined {
    return this.#spoken?.text;
  }

  /** The number of lines that are waiting or being said. */
  get count(): number {
    return this.#waiting.length + (this.#spoken ? 1 : 0);
  }

  /** For how many milliseconds no line has been said or waiting. */
  get silentForMs(): number {
    return this.count > 0 ? 0 : this.#clock.now() - this.#lastSpeechAt;
  }

  /**
   * Adds a line. Resolves with true when it has been said, and with false if it will not be, for example because it
   * repeats the line before it or because the queue is held.
   */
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

  /** Says a text before all waiting lines, even while the queue is held. */
  sayNow(text: string): Promise<boolean> {
    const line = text.trim();
    if (!line) return Promise.resolve(false);
    return new Promise((settle) => {
      // The avatar finishes its present line before it begins the new text, so the present line counts as said.
      this.#end(true);
      this.#speak({ text: line, settle });
    });
  }

  /** Silences the avatar at once. Until `release` is called, only texts from `sayNow` are spoken. */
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

  /** If this text is being said, stops it and goes on with the next line. */
  breakOff(text: string): void {
    if (this.line !== text.trim()) return;
    this.#end(false);
    this.#speaker.stopSpeaking();
    this.#sayNext();
  }

  /** Drops all waiting lines. The avatar finishes the line that it is saying. */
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
