import type { MarlunSpeech } from "./contract.ts";
import { Loudspeaker } from "./Loudspeaker.ts";
import { readingTime } from "./readingTime.ts";
import { SoundedLines } from "./SoundedLines.ts";

interface VoiceEvents {
  /** Called when another line begins, or when the last one has ended. */
  onChange: () => void;
  /** Called when all lines have been said, but not after an interruption. */
  onFinish: () => void;
}

interface Line {
  text: string;
  /** Undefined if the line cannot be heard. It is then only shown, for as long as it takes to read. */
  sound: Promise<Blob | undefined>;
}

/** The avatar's voice, which says one line after another. */
export class Voice {
  /** The line that is being said. */
  line: string | undefined;
  readonly sounded = new SoundedLines();
  readonly #events: VoiceEvents;
  readonly #loudspeaker = new Loudspeaker();
  #queue: Line[] = [];
  #ending = new AbortController();

  constructor(events: VoiceEvents) {
    this.#events = events;
  }

  /** How loud the voice is at the moment, from 0 to 1. */
  get level(): number {
    return this.#loudspeaker.level;
  }

  say(text: string, speech: MarlunSpeech | undefined): void {
    if (!text.trim()) return;
    const { signal } = this.#ending;
    // The sound is requested while earlier lines are still being said, so that there is no pause between them.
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
