import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findBrowser } from "../../desktop/browser/findBrowser.ts";
import { encodePcm16Wav } from "../../frontend/voice/listening/wav.ts";

/** That of espeak-ng. */
export const SAMPLE_RATE = 22_050;
const HEADER_BYTES = 44;

/**
 * The microphone of a host's window: pass `env` to the host's start. Each time the page opens the microphone, it plays
 * from its start what was last given to `hear`, and then silence. Begin with enough silence for the page to get ready.
 */
export class TestMicrophone {
  readonly #folder = mkdtempSync(join(tmpdir(), "tavo-microphone-"));
  readonly #soundFile = join(this.#folder, "sound.wav");
  readonly #browser = join(this.#folder, "browser");

  private constructor() {}

  static async create(): Promise<TestMicrophone> {
    const microphone = new TestMicrophone();
    await microphone.hear(silence(1));
    const flags = `--use-fake-device-for-media-stream --use-file-for-fake-audio-capture='${microphone.#soundFile}%noloop'`;
    writeFileSync(microphone.#browser, `#!/bin/sh\nexec '${findBrowser()}' ${flags} "$@"\n`, { mode: 0o755 });
    return microphone;
  }

  /** For the host's start. */
  get env(): Record<string, string> {
    return { TAVOAGENT_BROWSER: this.#browser };
  }

  async hear(...sounds: Float32Array[]): Promise<void> {
    const samples = Float32Array.from(sounds.flatMap((sound) => [...sound]));
    writeFileSync(this.#soundFile, await encodePcm16Wav(samples, SAMPLE_RATE).bytes());
  }

  dispose(): void {
    rmSync(this.#folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

const sentences = new Map<string, Float32Array>();

/** Needs the Debian package espeak-ng, which holds up the whole test: each sentence is made once. */
export function spoken(text: string): Float32Array {
  const sound = sentences.get(text) ?? speak(text);
  sentences.set(text, sound);
  return sound;
}

function speak(text: string): Float32Array {
  // Plain "cmn" would read the syllables as English.
  const voice = /[\u4e00-\u9fff]/.test(text) ? "cmn-latn-pinyin" : "en";
  const { stdout, error } = spawnSync("espeak-ng", ["-v", voice, "--stdout", text]);
  if (error) throw error;
  // The lengths in its header are wrong.
  const bytes = stdout.subarray(HEADER_BYTES);
  return Float32Array.from({ length: bytes.length >> 1 }, (_, at) => bytes.readInt16LE(at * 2) / 32768);
}

const sound = (seconds: number, sampleAt: (second: number) => number) =>
  Float32Array.from({ length: seconds * SAMPLE_RATE }, (_, at) => sampleAt(at / SAMPLE_RATE));

export const silence = (seconds: number) => sound(seconds, () => 0);
export const noise = (seconds: number) => sound(seconds, () => Math.random() - 0.5);
export const tone = (seconds: number) =>
  sound(seconds, (second) => 0.6 * Math.sin(2 * Math.PI * 440 * second));
export const quieter = (loud: Float32Array, factor: number) => loud.map((sample) => sample / factor);
