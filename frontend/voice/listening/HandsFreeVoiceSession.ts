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
/** About 2 s. */
const MAX_WAITING_FRAMES = 64;
const MAX_MS_WITHOUT_ANSWER = 5000;

export interface VoiceSnapshot {
  phase: "off" | "starting" | "idle" | "capturing" | "error";
  /** How loud it is, 0 to 1. Changes ten times a second: only a meter should follow it. */
  level: number;
  /** The latest probability of speech; it goes out with the next change of anything else. */
  probability: number;
  /** An utterance was handed over, and nothing further is analysed until `finishRecognizing`. */
  recognizing: boolean;
  warning: string;
  error: string;
  /** Why the last utterance was not handed over. */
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

/** `spoken` is in the milliseconds of `performance.now()`. */
export type OnUtterance = (wav: Blob, peak: number, spoken: { from: number; to: number }) => void;

/** What a session needs of the computer, for tests without a microphone. */
export interface VoiceInput {
  createDetector: () => Promise<VoiceActivityDetector>;
  createCapture: (listener: CaptureListener) => Pick<MicrophoneCapture, "start" | "dispose">;
}

const realInput: VoiceInput = {
  createDetector: () => SileroVoiceActivityDetector.create(),
  createCapture: (listener) => new MicrophoneCapture(listener),
};

/**
 * Listens without a button: hands over each utterance as a WAV file of 16 kHz. A session that has failed has let go of
 * the microphone; only a new one listens again.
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
  /** Rises when the stream is cut: what the model says of an earlier one counts no more. */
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

  /** Never rejects: a failure is published. */
  async start(deviceId: string): Promise<void> {
    this.#change({ phase: "starting" });
    const timer = setTimeout(() => this.#fail(listeningFailure("micStartTimeout")), START_LIMIT_MS);
    // The model is read while the microphone opens.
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

  /** Holds back the analysis and drops what is being said; the level stays live. */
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

  /** Begin it only when a frame waits: one that ends at once could not be told from one that still runs. */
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

  /** Cuts the stream: nothing from before it may get into the next utterance. */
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

/** From -70 dB, as good as silence, to -10 dB, as loud as a voice gets. */
function levelOf(block: Float32Array): number {
  const power = block.reduce((sum, sample) => sum + sample * sample, 0) / block.length;
  const decibels = 20 * Math.log10(Math.max(Math.sqrt(power), 0.000001));
  return Math.max(0, Math.min(1, (decibels + 70) / 60));
}
