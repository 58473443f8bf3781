import { CAPTURE_PROCESSOR } from "./captureProcessorName.ts";

// Audio worklets have these two globals, but TypeScript's DOM types lack them.
declare abstract class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

const BLOCK_LENGTH = 1024;

/** Runs on the audio thread: mixes the microphone's channels and posts the samples in blocks. */
class CaptureProcessor extends AudioWorkletProcessor {
  readonly #block = new Float32Array(BLOCK_LENGTH);
  #filled = 0;

  process([channels = []]: Float32Array[][]): true {
    for (let at = 0; at < (channels[0]?.length ?? 0); at++) {
      let sample = 0;
      for (const channel of channels) sample += (channel[at] as number) / channels.length;
      this.#block[this.#filled++] = sample;
      if (this.#filled < BLOCK_LENGTH) continue;
      this.port.postMessage(this.#block.slice());
      this.#filled = 0;
    }
    return true;
  }
}

registerProcessor(CAPTURE_PROCESSOR, CaptureProcessor);
