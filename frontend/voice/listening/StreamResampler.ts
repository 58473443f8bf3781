/**
 * Brings a stream of sound to a lower rate, in frames of one length. Each output sample is the average of the span
 * that it covers, across the borders of the blocks too: the rates need not divide.
 */
export class StreamResampler {
  readonly #ratio: number;
  #frame: Float32Array;
  #filled = 0;
  /** What has been summed up of the output sample that is being made, and how many input samples that covers. */
  #sum = 0;
  #covered = 0;

  constructor(inputRate: number, outputRate: number, frameLength: number) {
    this.#ratio = inputRate / outputRate;
    this.#frame = new Float32Array(frameLength);
  }

  /** The frames that this block completes. */
  accept(block: Float32Array): Float32Array[] {
    const frames: Float32Array[] = [];
    for (const sample of block) {
      let left = 1;
      while (this.#covered + left >= this.#ratio) {
        const needed = this.#ratio - this.#covered;
        this.#frame[this.#filled++] = (this.#sum + sample * needed) / this.#ratio;
        left -= needed;
        this.#sum = 0;
        this.#covered = 0;
        if (this.#filled < this.#frame.length) continue;
        frames.push(this.#frame);
        this.#frame = new Float32Array(this.#frame.length);
        this.#filled = 0;
      }
      this.#sum += sample * left;
      this.#covered += left;
    }
    return frames;
  }
}
