import { encodePcm16Wav } from "../../../frontend/voice/listening/wav.ts";
import { SAMPLE_RATE, spoken } from "../TestMicrophone.ts";
import { Reply, type ServiceRequest, StandIn } from "./StandIn.ts";

const SYNTHESIS = "/v1/audio/speech";
const RECOGNITION = "/v1/chat/completions";
const HEADER_BYTES = 44;
/** Of the loudest sample. */
const LOUD = 0.1;
const TOLERANCE_SECONDS = 0.2;

/**
 * The speech gateway, with espeak-ng for a voice. It knows a sentence by its length: give it some that differ by half a
 * second. A wrong rate, a cut sentence or noise in front of it matches none, and is refused.
 */
export class TestSpeech {
  readonly key = "sk-speech-test";
  /** What was recognised, and what was asked to be spoken, in their order. */
  readonly heard: string[] = [];
  readonly said: string[] = [];
  readonly service: StandIn;
  /** What it understands of any other speech; without it such a recording is refused. */
  otherwise: string | undefined;
  readonly #sentences = new Map<string, number>();

  private constructor(service: StandIn) {
    this.service = service;
    const headers = ["Authorization"];
    const recognition = { json: ["model", "stream", "modalities", "messages"], headers };
    service.route("POST", RECOGNITION, recognition, ({ headers, body }) =>
      this.#isAllowed(headers) ? this.#recognize(body) : new Reply(401, "invalid key"),
    );
    const synthesis = { json: ["model", "input", "voice", "response_format"], headers };
    service.route("POST", SYNTHESIS, synthesis, async ({ headers, body: { input = "" } }) => {
      if (!this.#isAllowed(headers)) return new Reply(401, "invalid key");
      this.said.push(input);
      const wav = await encodePcm16Wav(spoken(input), SAMPLE_RATE).bytes();
      return new Reply(200, wav, { "Content-Type": "audio/wav" });
    });
  }

  static async start(): Promise<TestSpeech> {
    return new TestSpeech(await StandIn.start());
  }

  /** For the start of a host. */
  get env(): Record<string, string> {
    return { TAVOAGENT_SPEECH_BASE_URL: this.service.url };
  }

  /** All requests, also those that were not answered. */
  get recognitions(): ServiceRequest[] {
    return this.service.requestsTo(RECOGNITION);
  }

  /** The sound of a sentence that will be recognised from now on. */
  teach(text: string): Float32Array {
    const sound = spoken(text);
    this.#sentences.set(text, loudSeconds(sound, SAMPLE_RATE));
    return sound;
  }

  disturbRecognition(...answers: Parameters<StandIn["disturb"]>[1][]): void {
    this.service.disturb(RECOGNITION, ...answers);
  }

  disturbSynthesis(...answers: Parameters<StandIn["disturb"]>[1][]): void {
    this.service.disturb(SYNTHESIS, ...answers);
  }

  stop(): Promise<void> {
    return this.service.stop();
  }

  #isAllowed({ authorization }: { authorization?: string }): boolean {
    return authorization === `Bearer ${this.key}`;
  }

  #recognize({ messages }: object & { messages?: unknown }): Reply {
    const [{ content }] = messages as [{ content: [{ input_audio: { data: string } }] }];
    const [prefix, base64 = ""] = content[0].input_audio.data.split(",");
    const seconds = prefix === "data:audio/wav;base64" ? lengthOfSpeech(Buffer.from(base64, "base64")) : 0;
    const isAsLong = ([, length]: [string, number]) => Math.abs(length - seconds) < TOLERANCE_SECONDS;
    const text = [...this.#sentences].find(isAsLong)?.[0] ?? this.otherwise;
    if (!text) {
      const known = [...this.#sentences].map((sentence) => sentence.join(" ")).join(", ");
      this.service.refusals.push(`A recording with ${seconds.toFixed(2)} s of speech is none of: ${known}`);
      return new Reply(400, "no speech");
    }
    this.heard.push(text);
    return recognized(...text);
  }
}

/** A stream that gives the text in these pieces, the bytes of a character apart. */
export function recognized(...pieces: string[]): Reply {
  const events = pieces.map(
    (content) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`,
  );
  return eventStream(...events, "data: [DONE]\n\n");
}

export function eventStream(...events: string[]): Reply {
  async function* cut() {
    const bytes = Buffer.from(events.join(""));
    for (let start = 0; start < bytes.length; start += 61) yield bytes.subarray(start, start + 61);
  }
  return new Reply(200, cut(), { "Content-Type": "text/event-stream" });
}

/** 0 for what is no WAV file of 16 kHz with one channel of 16 bits. */
function lengthOfSpeech(wav: Buffer): number {
  const isWav = wav.toString("latin1", 0, 4) === "RIFF" && wav.readUInt32LE(4) === wav.length - 8;
  const format = [wav.readUInt16LE(20), wav.readUInt16LE(22), wav.readUInt32LE(24), wav.readUInt16LE(34)];
  const hasLength = wav.readUInt32LE(40) === wav.length - HEADER_BYTES;
  if (!isWav || !hasLength || format.join() !== "1,1,16000,16") return 0;
  const bytes = wav.subarray(HEADER_BYTES);
  const samples = Float32Array.from(
    { length: bytes.length / 2 },
    (_, at) => bytes.readInt16LE(at * 2) / 32768,
  );
  return loudSeconds(samples, 16_000);
}

function loudSeconds(samples: Float32Array, rate: number): number {
  const limit = LOUD * samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);
  const isLoud = (sample: number) => Math.abs(sample) > limit;
  return (samples.findLastIndex(isLoud) - samples.findIndex(isLoud)) / rate;
}
