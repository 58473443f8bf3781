import type { MarlunSpeech, SpokenTime } from "./contract.ts";

interface EarsOptions {
  speech: MarlunSpeech | undefined;
  emit: (event: string, payload: object) => void;
  isEcho: (text: string, spoken: SpokenTime) => boolean;
  isSpeaking: () => boolean;
  onChange: () => void;
}

/**
 * Listens for utterances. It also listens while the avatar speaks, so that the user can interrupt, and therefore has to
 * recognise the avatar's own voice.
 */
export class Ears {
  readonly #options: EarsOptions;
  #stop: (() => void) | undefined;
  /** Whether the page has been told that somebody is speaking. */
  #isAnnounced = false;
  /** How many utterances are being spoken or recognised: the next one often begins before the last is recognised. */
  #underWay = 0;
  /** False while the microphone is still being opened. What is said until then is lost. */
  areReady = false;
  /** A message for the user: why the avatar hears nobody, or why the last utterance was lost. */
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
      // While the avatar speaks, the sound may be its own voice. Only the recognised text can tell, so the page is not
      // told yet.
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
        // If the next utterance has already begun, tell the page now. While the avatar speaks, it may be the avatar's
        // own voice, but hardly right after a person's words were understood.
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
