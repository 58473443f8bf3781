import { encodePcm16Wav } from "../../../frontend/voice/listening/wav.ts";
import { SAMPLE_RATE, spoken } from "../TestMicrophone.ts";
import { KnownSentences } from "./KnownSentences.ts";
import { Reply, type ServiceRequest, StandIn } from "./StandIn.ts";

const SYNTHESIS = "/v1/audio/speech";
const RECOGNITION = "/v1/chat/completions";

/** The speech gateway, with espeak-ng for a voice. It refuses speech that it does not know. */
export class TestSpeech {
  readonly key = "sk-speech-test";
  /** What was recognised, and what was asked to be spoken, in their order. */
  readonly heard: string[] = [];
  readonly said: string[] = [];
  readonly service: StandIn;
  readonly sentences = new KnownSentences();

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
    return this.sentences.teach(text);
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
    const wav = Buffer.from(prefix === "data:audio/wav;base64" ? base64 : "", "base64");
    const recognition = this.sentences.recognize(wav);
    if ("fault" in recognition) {
      this.service.refusals.push(recognition.fault);
      return new Reply(400, "no speech");
    }
    const { text } = recognition;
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
