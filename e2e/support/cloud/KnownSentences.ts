import { SAMPLE_RATE, spoken } from "../TestMicrophone.ts";

const HEADER_BYTES = 44;
/** Of the loudest sample. */
const LOUD = 0.1;
const TOLERANCE_SECONDS = 0.2;

/**
 * Recognises speech by its length: give it sentences that differ by half a second. A wrong rate, a cut sentence or
 * noise in front of it matches none.
 */
export class KnownSentences {
  /** What is understood of any other speech; without it that is not recognised. */
  otherwise: string | undefined;
  readonly #lengths = new Map<string, number>();

  /** The sound of a sentence that will be recognised from now on. */
  teach(text: string): Float32Array {
    const sound = spoken(text);
    this.#lengths.set(text, loudSeconds(sound, SAMPLE_RATE));
    return sound;
  }

  /** Takes WAV files of 16 kHz with one channel of 16 bits. What it cannot make out is the `fault`. */
  recognize(wav: Buffer): { text: string } | { fault: string } {
    const seconds = lengthOfSpeech(wav);
    const isAsLong = ([, length]: [string, number]) => Math.abs(length - seconds) < TOLERANCE_SECONDS;
    const text = [...this.#lengths].find(isAsLong)?.[0] ?? this.otherwise;
    if (text) return { text };
    const known = [...this.#lengths].map((sentence) => sentence.join(" ")).join(", ");
    return { fault: `A recording with ${seconds.toFixed(2)} s of speech is none of: ${known}` };
  }
}

/** 0 for any other file. */
function lengthOfSpeech(wav: Buffer): number {
  if (wav.length < HEADER_BYTES) return 0;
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
