import { createLogger } from "../../shell/logging/logger.ts";
import { playSound } from "./playSound.ts";
import { isSpeakableText, speakableLength, withoutLeadingPunctuation } from "./spokenText.ts";
import { synthesizeSpeech } from "./synthesizeSpeech.ts";

const log = createLogger("TTS");

export interface SpeakingVoice {
  synthesize(text: string, signal: AbortSignal): Promise<Blob>;
  /** Never rejects. */
  play(sound: Blob, signal: AbortSignal): Promise<void>;
}

const gatewayVoice: SpeakingVoice = { synthesize: synthesizeSpeech, play: playSound };

/** Speaks texts one after another; the next is only asked for when the one before has ended. */
export class TtsSpeaker {
  readonly #onSpeakingChange: (speaking: boolean) => void;
  readonly #voice: SpeakingVoice;
  #queue: string[] = [];
  /** Too short to be spoken alone, so it waits for the next text. */
  #pending = "";
  /** Rises with each stop: a loop of an earlier one leaves at its next step. */
  #generation = 0;
  #isPlaying = false;
  #request: AbortController | undefined;
  #sound: AbortController | undefined;

  /** `speaking` begins with the first request and ends with the last sound. */
  constructor(onSpeakingChange: (speaking: boolean) => void, voice: SpeakingVoice = gatewayVoice) {
    this.#onSpeakingChange = onSpeakingChange;
    this.#voice = voice;
  }

  /** However short it is, the rest of a sentence that has been begun is spoken. */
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

  /** Nothing follows any more: a text that is still too short is left out. */
  flush(): void {
    this.#pending = "";
  }

  /** What sounds already goes on to its end. */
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

  /** Nothing when the sentence is to be skipped. */
  async #synthesize(text: string): Promise<Blob | undefined> {
    const request = new AbortController();
    this.#request = request;
    try {
      const sound = await this.#voice.synthesize(text, request.signal);
      return request.signal.aborted ? undefined : sound;
    } catch (error) {
      if (!request.signal.aborted) log.warn(`语音合成失败，已跳过该句：${text.slice(0, 30)}`, error);
      // Of a silent service: the user would not be heard until each of them had been waited for.
      if ((error as Error).name === "TimeoutError") this.dropWaiting();
      return undefined;
    } finally {
      if (this.#request === request) this.#request = undefined;
    }
  }
}
