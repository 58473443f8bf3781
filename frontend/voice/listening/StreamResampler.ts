/**
 * Brings a stream of sound to a lower sample rate, in frames of one length. Each output sample is the average of the
 * input samples that it covers, fractions of them included, so the higher rate need not be a multiple of the lower.
 */
export class StreamResampler {
  readonly #ratio: number;
  #frame: Float32Array;
  #filled = 0;
  /** The sum and the number of the input samples that the unfinished output sample covers so far. */
  #sum = 0;
  #covered = 0;

  constructor(inputRate: number, outputRate: number, frameLength: number) {
    this.#ratio = inputRate / outputRate;
    this.#frame = new Float32Array(frameLength);
  }

  /** Takes the next samples of the sound, and returns the frames that are now full. */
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
