import { createLogger } from "../../shell/logging/logger.ts";
import { playSound } from "./playSound.ts";
import { isSpeakableText, speakableLength, withoutLeadingPunctuation } from "./spokenText.ts";
import { synthesizeSpeech } from "./synthesizeSpeech.ts";

const log = createLogger("TTS");

export interface SpeakingVoice {
  synthesize(text: string, signal: AbortSignal): Promise<Blob>;
  /** Resolves when the sound has ended. Never rejects, even if the sound cannot be played. */
  play(sound: Blob, signal: AbortSignal): Promise<void>;
}

const gatewayVoice: SpeakingVoice = { synthesize: synthesizeSpeech, play: playSound };

/** Speaks texts one after another. The sound of the next is requested only when the one before has ended. */
export class TtsSpeaker {
  readonly #onSpeakingChange: (speaking: boolean) => void;
  readonly #voice: SpeakingVoice;
  #queue: string[] = [];
  /** Text that is too short to be spoken alone. It waits for the next text and is spoken with it. */
  #pending = "";
  /** Rises with each `stop`. A `#play` loop that began before the stop sees the change, and ends. */
  #generation = 0;
  #isPlaying = false;
  #request: AbortController | undefined;
  #sound: AbortController | undefined;

  /** `onSpeakingChange` gets true when the first sound is requested, and false when the last one has ended. */
  constructor(onSpeakingChange: (speaking: boolean) => void, voice: SpeakingVoice = gatewayVoice) {
    this.#onSpeakingChange = onSpeakingChange;
    this.#voice = voice;
  }

  /** `isRest`: the beginning of this sentence was already spoken, so the rest is spoken too, however short it is. */
  enqueue(sentence: string, isRest = false): void {
    if (!sentence.trim()) return;
    const joined = withoutLeadingPunctuation(this.#pending + sentence.trim());
    if (!(isRest ? speakableLength(joined) > 0 : isSpeakableText(joined))) {
      this.#pending = joined;
      return;
    }
    this.#pending = "";
    this.#queue.push(joined);
    void this.#play();
  }

  /**
   * Call it when no more text follows. A last piece with fewer than four letters or digits is dropped, because it is
   * not worth a request to the speech service.
   */
  flush(): void {
    this.#pending = "";
  }

  /** Drops all texts that do not sound yet. The one that is playing goes on to its end. */
  dropWaiting(): void {
    this.#queue = [];
    this.#pending = "";
    this.#request?.abort();
  }

  stop(): void {
    this.#generation++;
    this.dropWaiting();
    this.#sound?.abort();
    if (this.#isPlaying) this.#onSpeakingChange(false);
    this.#isPlaying = false;
  }

  async #play(): Promise<void> {
    if (this.#isPlaying) return;
    this.#isPlaying = true;
    const generation = this.#generation;
    this.#onSpeakingChange(true);
    while (generation === this.#generation) {
      const text = this.#queue.shift();
      if (text === undefined) {
        this.#isPlaying = false;
        this.#onSpeakingChange(false);
        return;
      }
      const sound = await this.#synthesize(text);
      if (!sound || generation !== this.#generation) continue;
      this.#sound = new AbortController();
      await this.#voice.play(sound, this.#sound.signal);
    }
  }

  /** The sound of a sentence. Undefined if the speech service has failed or the sentence was dropped meanwhile. */
  async #synthesize(text: string): Promise<Blob | undefined> {
    const request = new AbortController();
    this.#request = request;
    try {
      const sound = await this.#voice.synthesize(text, request.signal);
      return request.signal.aborted ? undefined : sound;
    } catch (error) {
      if (!request.signal.aborted) log.warn(`语音合成失败，已跳过该句：${text.slice(0, 30)}`, error);
      // The speech service does not answer. The microphone stays paused until every text was spoken or dropped, so drop
      // the remaining ones.
      if ((error as Error).name === "TimeoutError") this.dropWaiting();
      return undefined;
    } finally {
      if (this.#request === request) this.#request = undefined;
    }
  }
}
