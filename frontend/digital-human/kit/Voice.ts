import type { MarlunSpeech } from "./contract.ts";
import { Loudspeaker } from "./Loudspeaker.ts";
import { readingTime } from "./readingTime.ts";
import { SoundedLines } from "./SoundedLines.ts";

interface VoiceEvents {
  /** Another line, or none. */
  onChange: () => void;
  /** All lines have been said. Not after an interruption. */
  onFinish: () => void;
}

interface Line {
  text: string;
  /** Nothing where it can't be heard: then it is only shown, for as long as reading it takes. */
  sound: Promise<Blob | undefined>;
}

/** Says one line after another. */
export class Voice {
  /** What is being said. */
  line: string | undefined;
  readonly sounded = new SoundedLines();
  readonly #events: VoiceEvents;
  readonly #loudspeaker = new Loudspeaker();
  #queue: Line[] = [];
  #ending = new AbortController();

  constructor(events: VoiceEvents) {
    this.#events = events;
  }

  /** How loud it is just now, 0 to 1. */
  get level(): number {
    return this.#loudspeaker.level;
  }

  say(text: string, speech: MarlunSpeech | undefined): void {
    if (!text.trim()) return;
    const { signal } = this.#ending;
    // Is asked for at once, so that the next line follows without a pause.
    const sound = speech?.synthesize(text, signal).catch(() => undefined);
    this.#queue.push({ text, sound: Promise.resolve(sound) });
    if (this.line === undefined) void this.#speak(signal);
  }

  interrupt(): void {
    this.#ending.abort();
    this.#ending = new AbortController();
    this.#queue = [];
    if (this.line === undefined) return;
    this.line = undefined;
    this.#events.onChange();
  }

  dispose(): void {
    this.interrupt();
    this.#loudspeaker.dispose();
  }

  async #speak(signal: AbortSignal): Promise<void> {
    for (let next = this.#queue.shift(); next; next = this.#queue.shift()) {
      this.line = next.text;
      this.#events.onChange();
      const sound = await next.sound;
      if (signal.aborted) return;
      const wasHeard = sound !== undefined && (await this.#play(next.text, sound, signal));
      if (!wasHeard && !signal.aborted) await pause(readingTime(next.text), signal);
      if (signal.aborted) return;
    }
    this.line = undefined;
    this.#events.onChange();
    this.#events.onFinish();
  }

  async #play(text: string, sound: Blob, signal: AbortSignal): Promise<boolean> {
    const end = this.sounded.begin(text);
    try {
      return await this.#loudspeaker.play(sound, signal);
    } finally {
      end();
    }
  }
}

async function pause(milliseconds: number, signal: AbortSignal): Promise<void> {
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });
  const timer = setTimeout(end, milliseconds);
  signal.addEventListener("abort", end);
  await ended;
  clearTimeout(timer);
  signal.removeEventListener("abort", end);
}
