const SAMPLES = 512;
/** Scales the measured loudness to the range from 0 to 1. The mean of a voice is far below its peak. */
const GAIN = 4;

/** Plays sounds, and tells how loud they are. */
export class Loudspeaker {
  #context: AudioContext | undefined;
  #analyser: AnalyserNode | undefined;
  readonly #samples = new Float32Array(SAMPLES);

  /** The present loudness, from 0 to 1. */
  get level(): number {
    if (!this.#analyser) return 0;
    this.#analyser.getFloatTimeDomainData(this.#samples);
    const power = this.#samples.reduce((sum, sample) => sum + sample * sample, 0) / SAMPLES;
    return Math.min(1, GAIN * Math.sqrt(power));
  }

  /** Resolves when the sound has ended or was stopped. Resolves with false if it could not be played. */
  async play(sound: Blob, signal: AbortSignal): Promise<boolean> {
    const url = URL.createObjectURL(sound);
    const audio = new Audio(url);
    const source = this.#connect(audio);
    let stop = () => {};
    try {
      return await new Promise<boolean>((resolve) => {
        stop = () => {
          audio.pause();
          resolve(true);
        };
        signal.addEventListener("abort", stop);
        audio.onended = () => resolve(true);
        audio.onerror = () => resolve(false);
        audio.play().catch(() => resolve(false));
      });
    } finally {
      // The signal lives much longer than this sound, for days at a trade fair. Without this, listeners would pile up.
      signal.removeEventListener("abort", stop);
      audio.onended = null;
      audio.onerror = null;
      source.disconnect();
      URL.revokeObjectURL(url);
    }
  }

  dispose(): void {
    void this.#context?.close();
    this.#context = undefined;
    this.#analyser = undefined;
  }

  #connect(audio: HTMLAudioElement): AudioNode {
    this.#context ??= new AudioContext();
    if (!this.#analyser) {
      this.#analyser = new AnalyserNode(this.#context, { fftSize: SAMPLES });
      this.#analyser.connect(this.#context.destination);
    }
    void this.#context.resume();
    const source = this.#context.createMediaElementSource(audio);
    source.connect(this.#analyser);
    return source;
  }
}
