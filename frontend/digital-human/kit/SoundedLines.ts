import type { SpokenTime } from "./contract.ts";
import { isPartOf } from "./isPartOf.ts";

/** How long a spoken line is remembered. Longer than any utterance and its recognition can take. */
const REMEMBERED_MS = 120_000;
/** The silence at the end of a synthesised line. A quick user may already answer during it. */
const SILENT_END_MS = 300;
/**
 * An utterance can be an echo only if the avatar was speaking during at least this part of it. People begin to answer
 * when a line ends, but its echo begins with the line.
 */
const ECHOED_PART = 0.5;

/** Remembers what the avatar has said, and when, because the microphone may have picked it up. */
export class SoundedLines {
  readonly #now: () => number;
  #lines: (SpokenTime & { text: string })[] = [];

  constructor(now = () => performance.now()) {
    this.#now = now;
  }

  /** To be called when the avatar begins to say a line. Returns the function to call when the line ends. */
  begin(text: string): () => void {
    const now = this.#now();
    const line = { text, from: now, to: Number.POSITIVE_INFINITY };
    this.#lines = [...this.#lines.filter(({ to }) => to > now - REMEMBERED_MS), line];
    return () => {
      line.to = this.#now() - SILENT_END_MS;
    };
  }

  /**
   * Whether an utterance was the avatar's own voice: the avatar was speaking at that time, and in mostly the same
   * words. The words alone prove nothing, because an answer may repeat those of the question.
   */
  isEcho(text: string, { from, to }: SpokenTime): boolean {
    const lines = this.#lines.filter((line) => line.from < to && line.to > from);
    const together = lines.reduce((sum, line) => sum + Math.min(line.to, to) - Math.max(line.from, from), 0);
    return together >= ECHOED_PART * (to - from) && isPartOf(text, lines.map((line) => line.text).join("\n"));
  }
}
