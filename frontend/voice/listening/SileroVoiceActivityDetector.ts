import type { InferenceSession, Tensor } from "onnxruntime-web/wasm";
import { type VOICE_FILES, VOICE_FILES_PATH } from "../../../shared/voiceFiles.ts";
import { apiHeaders, getApiBase } from "../../shell/api/localApi.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";

export const MODEL_SAMPLE_RATE = 16_000;
export const FRAME_LENGTH = 512;
/** The model expects the last samples of the previous frame in front of each. Without them it notices speech late. */
const CONTEXT_LENGTH = 64;
const STATE_SHAPE = [2, 1, 128];

export interface VoiceActivityDetector {
  /**
   * How likely it is that somebody speaks in this frame, 0 to 1. Wait for each answer before the next call: it builds
   * on the one before.
   */
  predict(frame: Float32Array): Promise<number>;
  /** Forgets the earlier frames. Call it when the next frame does not directly follow the last one. */
  reset(): void;
  dispose(): Promise<void>;
}

type Runtime = typeof import("onnxruntime-web/wasm");

const loadRuntime = onceUntilFailure(async () => {
  const [runtime, wasmBinary] = await Promise.all([
    import("onnxruntime-web/wasm"),
    readVoiceFile("ort-wasm-simd-threaded.wasm"),
  ]);
  const wasmPaths = { mjs: new URL("vad/ort-wasm-simd-threaded.mjs", document.baseURI).href };
  Object.assign(runtime.env.wasm, { numThreads: 1, proxy: false, wasmPaths, wasmBinary });
  return runtime;
});

const loadModel = onceUntilFailure(() => readVoiceFile("silero_vad_v5.onnx"));

async function readVoiceFile(name: (typeof VOICE_FILES)[number]): Promise<ArrayBuffer> {
  const response = await fetch(`${getApiBase()}${VOICE_FILES_PATH}/${name}`, { headers: apiHeaders() });
  if (response.ok) return response.arrayBuffer();
  const { errors } = getTexts(compactPanelTexts);
  throw new Error(format(errors.vadModelLoadFailed, { status: response.status }));
}

function onceUntilFailure<Result>(read: () => Promise<Result>): () => Promise<Result> {
  let result: Promise<Result> | undefined;
  return () => {
    result ??= read().catch((error) => {
      result = undefined;
      throw error;
    });
    return result;
  };
}

/** Tells speech from noise on this computer, so that no sound has to leave it for that. */
export class SileroVoiceActivityDetector implements VoiceActivityDetector {
  readonly #runtime: Runtime;
  readonly #session: InferenceSession;
  readonly #sampleRate: Tensor;
  readonly #input = new Float32Array(CONTEXT_LENGTH + FRAME_LENGTH);
  #state: Tensor;

  private constructor(runtime: Runtime, session: InferenceSession) {
    this.#runtime = runtime;
    this.#session = session;
    this.#sampleRate = new runtime.Tensor("int64", BigInt64Array.of(BigInt(MODEL_SAMPLE_RATE)), []);
    this.#state = this.#emptyState();
  }

  static async create(): Promise<SileroVoiceActivityDetector> {
    const [runtime, model] = await Promise.all([loadRuntime(), loadModel()]);
    const session = await runtime.InferenceSession.create(model);
    const detector = new SileroVoiceActivityDetector(runtime, session);
    // The first answer takes much longer than all others. Asking about silence gets it over with before anybody speaks.
    await detector.predict(new Float32Array(FRAME_LENGTH));
    detector.reset();
    return detector;
  }

  async predict(frame: Float32Array): Promise<number> {
    this.#input.copyWithin(0, FRAME_LENGTH);
    this.#input.set(frame, CONTEXT_LENGTH);
    const input = new this.#runtime.Tensor("float32", this.#input, [1, this.#input.length]);
    const answer = await this.#session.run({ input, state: this.#state, sr: this.#sampleRate });
    const { output, stateN } = answer as { output: Tensor; stateN: Tensor };
    this.#state = stateN;
    return output.data[0] as number;
  }

  reset(): void {
    this.#input.fill(0);
    this.#state = this.#emptyState();
  }

  dispose(): Promise<void> {
    return this.#session.release();
  }

  #emptyState(): Tensor {
    const size = STATE_SHAPE.reduce((product, length) => product * length);
    return new this.#runtime.Tensor("float32", new Float32Array(size), STATE_SHAPE);
  }
}
