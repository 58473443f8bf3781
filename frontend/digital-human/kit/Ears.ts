import type { MarlunSpeech, SpokenTime } from "./contract.ts";

interface EarsOptions {
  speech: MarlunSpeech | undefined;
  emit: (event: string, payload: object) => void;
  isEcho: (text: string, spoken: SpokenTime) => boolean;
  isSpeaking: () => boolean;
  onChange: () => void;
}

/** Listens while the figure speaks too, or nobody could interrupt it; so it has to know the figure's own voice. */
export class Ears {
  readonly #options: EarsOptions;
  #stop: (() => void) | undefined;
  /** The page knows that somebody speaks. */
  #isAnnounced = false;
  /** Utterances that are being spoken or recognised: the next one often begins before the last is understood. */
  #underWay = 0;
  /** What is said before they are is lost. */
  areReady = false;
  /** Why it listens no more, or what was said last is lost. */
  problem = "";

  constructor(options: EarsOptions) {
    this.#options = options;
  }

  get areOpen(): boolean {
    return this.#stop !== undefined;
  }

  open(): void {
    const { speech, isEcho, isSpeaking, onChange } = this.#options;
    if (!speech || this.#stop) return;
    this.problem = "";
    this.#stop = speech.listen({
      onReady: () => {
        this.areReady = true;
        onChange();
      },
      // While the figure speaks this may be its own voice: then only the text tells.
      onStart: () => {
        this.#underWay++;
        if (!isSpeaking()) this.#announce();
      },
      onText: (text, spoken) => text && !isEcho(text, spoken) && this.#report(text, false),
      onEnd: (text, spoken) => {
        this.#underWay--;
        const message = spoken && text && !isEcho(text, spoken) ? text : "";
        if (message) this.#report(message, true);
        this.#conclude(message);
        if (message) this.#options.emit("session_send_message", { message });
        // Next to words that were understood it is hardly the figure's own voice.
        if (this.#underWay > 0 && (message || !isSpeaking())) this.#announce();
      },
      onProblem: (reason) => {
        this.problem = reason;
        onChange();
      },
      onFailure: (reason) => {
        this.problem = reason;
        this.close();
      },
    });
    onChange();
  }

  close(): void {
    if (!this.#stop) return;
    this.#stop();
    this.#stop = undefined;
    this.areReady = false;
    this.#underWay = 0;
    this.#conclude("");
    this.#options.onChange();
  }

  #announce(): void {
    if (this.#isAnnounced) return;
    this.#isAnnounced = true;
    this.#options.emit("session_voice_input", { status: 0, message: "" });
  }

  #report(text: string, isFinal: boolean): void {
    this.#announce();
    if (this.problem) {
      this.problem = "";
      this.#options.onChange();
    }
    this.#options.emit("session_realtime_asr_text", { text, isFinal });
  }

  #conclude(message: string): void {
    if (!this.#isAnnounced) return;
    this.#isAnnounced = false;
    this.#options.emit("session_voice_input", { status: -1, message });
  }
}
