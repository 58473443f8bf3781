import { everySecond } from "./everySecond.ts";
import { type CaptureListener, MicrophoneCapture, type MicrophoneInfo } from "./MicrophoneCapture.ts";
import { listeningFailure, microphoneError } from "./microphoneError.ts";
import {
  FRAME_LENGTH,
  MODEL_SAMPLE_RATE,
  SileroVoiceActivityDetector,
  type VoiceActivityDetector,
} from "./SileroVoiceActivityDetector.ts";
import { StreamResampler } from "./StreamResampler.ts";
import { spokenTime, UtteranceSegmenter } from "./UtteranceSegmenter.ts";
import { encodePcm16Wav } from "./wav.ts";

const START_LIMIT_MS = 20_000;
const LEVEL_INTERVAL_MS = 100;
/** About 2 s of sound. If more waits for the speech model, the computer is too slow for it. */
const MAX_WAITING_FRAMES = 64;
const MAX_MS_WITHOUT_ANSWER = 5000;

export interface VoiceSnapshot {
  phase: "off" | "starting" | "idle" | "capturing" | "error";
  /** How loud the microphone's sound is, 0 to 1. Changes ten times a second, so only a level meter should follow it. */
  level: number;
  /**
   * How likely it is that somebody is speaking, 0 to 1. A new value is published only together with the next change of
   * another field.
   */
  probability: number;
  /** An utterance is being recognised. No further sound is analysed until `finishRecognizing` is called. */
  recognizing: boolean;
  warning: string;
  error: string;
  /** Why the last utterance was dropped, such as that it was too short. */
  notice: string;
  microphone?: MicrophoneInfo;
}

export const initialVoiceSnapshot: VoiceSnapshot = {
  phase: "off",
  level: 0,
  probability: 0,
  recognizing: false,
  warning: "",
  error: "",
  notice: "",
};

/** `spoken` tells when the user said it, in the milliseconds of `performance.now()`. */
export type OnUtterance = (wav: Blob, peak: number, spoken: { from: number; to: number }) => void;

/** The speech model and the microphone, which tests replace with stand-ins. */
export interface VoiceInput {
  createDetector: () => Promise<VoiceActivityDetector>;
  createCapture: (listener: CaptureListener) => Pick<MicrophoneCapture, "start" | "dispose">;
}

const realInput: VoiceInput = {
  createDetector: () => SileroVoiceActivityDetector.create(),
  createCapture: (listener) => new MicrophoneCapture(listener),
};

/**
 * Listens without a button: hands over each utterance as a WAV file of 16 kHz. After a failure the microphone is
 * closed, and only a new session listens again.
 */
export class HandsFreeVoiceSession {
  readonly #publish: (snapshot: VoiceSnapshot) => void;
  readonly #createDetector: VoiceInput["createDetector"];
  readonly #capture: ReturnType<VoiceInput["createCapture"]>;
  readonly #segmenter: UtteranceSegmenter;
  #snapshot = initialVoiceSnapshot;
  #detector: VoiceActivityDetector | undefined;
  #resampler: StreamResampler | undefined;
  #waiting: Float32Array[] = [];
  #draining: Promise<void> | undefined;
  /**
   * Rises whenever the sound so far is dropped, for instance by a pause. The speech model's answers about that sound
   * are then ignored.
   */
  #revision = 0;
  #needsReset = false;
  #isDisposed = false;
  #isPaused = false;
  #levelTime = -Infinity;
  #answerTime = 0;
  #stopWatching = () => {};

  constructor(
    publish: (snapshot: VoiceSnapshot) => void,
    onUtterance: OnUtterance,
    { createDetector, createCapture }: VoiceInput = realInput,
  ) {
    this.#publish = publish;
    this.#createDetector = createDetector;
    this.#capture = createCapture({
      onFrame: (block, sampleRate) => this.#accept(block, sampleRate),
      onWarning: (warning) => warning !== this.#snapshot.warning && this.#change({ warning }),
      onError: (error) => this.#fail(error),
    });
    this.#segmenter = new UtteranceSegmenter({
      onStart: () => this.#change({ phase: "capturing", notice: "" }),
      onDiscard: (notice) => this.#change({ phase: "idle", notice }),
      onEnd: (audio) => {
        this.#change({ phase: "idle", recognizing: true });
        this.#invalidate();
        const peak = audio.reduce((highest, sample) => Math.max(highest, Math.abs(sample)), 0);
        onUtterance(encodePcm16Wav(audio, MODEL_SAMPLE_RATE), peak, spokenTime(audio));
      },
    });
  }

  /** Never rejects: a failure is published as the phase "error". */
  async start(deviceId: string): Promise<void> {
    this.#change({ phase: "starting" });
    const timer = setTimeout(() => this.#fail(listeningFailure("micStartTimeout")), START_LIMIT_MS);
    // Not awaited yet, so that the speech model loads while the microphone opens.
    const creating = this.#createDetector();
    creating.catch(() => {});
    try {
      const microphone = await this.#capture.start(deviceId);
      this.#change({ microphone });
      const detector = await creating;
      if (this.#isDisposed) return;
      this.#detector = detector;
      this.#answerTime = performance.now();
      this.#stopWatching = everySecond(() => this.#checkAnswers());
      this.#change({ phase: "idle" });
    } catch (error) {
      this.#fail(error);
    } finally {
      clearTimeout(timer);
      if (!this.#detector) creating.then((detector) => detector.dispose()).catch(() => {});
    }
  }

  /** During a pause no speech is recognised, and an utterance that had begun is dropped. The level meter goes on. */
  setPaused(paused: boolean): void {
    if (paused === this.#isPaused) return;
    this.#isPaused = paused;
    this.#invalidate();
    this.#answerTime = performance.now();
    const { phase } = this.#snapshot;
    this.#change({ probability: 0, phase: phase === "capturing" ? "idle" : phase });
  }

  finishRecognizing(): void {
    this.#invalidate();
    this.#answerTime = performance.now();
    this.#change({ recognizing: false });
  }

  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#stopWatching();
    this.#capture.dispose();
    this.#invalidate();
    const detector = this.#detector;
    void Promise.resolve(this.#draining)
      .then(() => detector?.dispose())
      .catch(() => {});
  }

  #accept(block: Float32Array, sampleRate: number): void {
    if (this.#isDisposed) return;
    const now = performance.now();
    if (now - this.#levelTime > LEVEL_INTERVAL_MS) {
      this.#levelTime = now;
      this.#change({ level: levelOf(block) });
    }
    if (!this.#detector || this.#isPaused || this.#snapshot.recognizing) return;
    this.#resampler ??= new StreamResampler(sampleRate, MODEL_SAMPLE_RATE, FRAME_LENGTH);
    this.#waiting.push(...this.#resampler.accept(block));
    if (this.#waiting.length > MAX_WAITING_FRAMES) this.#fail(listeningFailure("micOverloaded"));
    else if (this.#waiting.length > 0) this.#draining ??= this.#drain(this.#detector);
  }

  /**
   * Call it only when a frame waits. Without one it would clear `#draining` before the caller sets it, and no later
   * frame would ever be analysed.
   */
  async #drain(detector: VoiceActivityDetector): Promise<void> {
    try {
      while (!this.#isDisposed) {
        const frame = this.#waiting.shift();
        if (!frame) break;
        if (this.#needsReset) detector.reset();
        this.#needsReset = false;
        const revision = this.#revision;
        const probability = await detector.predict(frame);
        this.#answerTime = performance.now();
        if (this.#isDisposed || revision !== this.#revision) continue;
        this.#snapshot = { ...this.#snapshot, probability };
        this.#segmenter.accept(frame, probability);
      }
    } catch (error) {
      this.#fail(error);
    }
    this.#draining = undefined;
  }

  /** Forgets all sound up to now, so that none of it gets into the next utterance. */
  #invalidate(): void {
    this.#revision++;
    this.#waiting = [];
    this.#resampler = undefined;
    this.#segmenter.reset();
    this.#needsReset = true;
  }

  #checkAnswers(): void {
    if (this.#isPaused || this.#snapshot.recognizing) return;
    if (performance.now() - this.#answerTime > MAX_MS_WITHOUT_ANSWER)
      this.#fail(listeningFailure("micModelNoResult"));
  }

  #fail(error: unknown): void {
    this.#change({ phase: "error", error: microphoneError(error), level: 0, recognizing: false });
    this.dispose();
  }

  #change(change: Partial<VoiceSnapshot>): void {
    if (this.#isDisposed) return;
    this.#snapshot = { ...this.#snapshot, ...change };
    this.#publish(this.#snapshot);
  }
}

/** How loud the sound is: 0 for -70 dB, as good as silence, to 1 for -10 dB, as loud as a voice gets. */
function levelOf(block: Float32Array): number {
  const power = block.reduce((sum, sample) => sum + sample * sample, 0) / block.length;
  const decibels = 20 * Math.log10(Math.max(Math.sqrt(power), 0.000001));
  return Math.max(0, Math.min(1, (decibels + 70) / 60));
}
