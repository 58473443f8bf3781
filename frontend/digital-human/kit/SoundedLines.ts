import type { SpokenTime } from "./contract.ts";
import { isPartOf } from "./isPartOf.ts";

/** Longer than any utterance and its recognition. */
const REMEMBERED_MS = 120_000;
/** A synthesised line ends before its sound does, and a quick answer comes meanwhile. */
const SILENT_END_MS = 300;
/** Of an utterance, for it to be an echo: whoever answers begins when a line ends, its echo when it begins. */
const ECHOED_PART = 0.5;

/** Which lines could be heard, and when: the microphone may have picked them up. */
export class SoundedLines {
  readonly #now: () => number;
  #lines: (SpokenTime & { text: string })[] = [];

  constructor(now = () => performance.now()) {
    this.#now = now;
  }

  /** Returns what ends it. */
  begin(text: string): () => void {
    const now = this.#now();
    const line = { text, from: now, to: Number.POSITIVE_INFINITY };
    this.#lines = [...this.#lines.filter(({ to }) => to > now - REMEMBERED_MS), line];
    return () => {
      line.to = this.#now() - SILENT_END_MS;
    };
  }

  /** Whether the text is mostly part of what sounded while it was spoken. An answer may use the words of the question. */
  isEcho(text: string, { from, to }: SpokenTime): boolean {
    const lines = this.#lines.filter((line) => line.from < to && line.to > from);
    const together = lines.reduce((sum, line) => sum + Math.min(line.to, to) - Math.max(line.from, from), 0);
    return together >= ECHOED_PART * (to - from) && isPartOf(text, lines.map((line) => line.text).join("\n"));
  }
}
