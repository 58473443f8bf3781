import { getTexts } from "../../shell/i18n/language.ts";
import { compactPanelTexts } from "../../shell/i18n/texts/compactPanel.ts";
import captureProcessorUrl from "./captureProcessor.ts?worker&url";
import { CAPTURE_PROCESSOR } from "./captureProcessorName.ts";
import { everySecond } from "./everySecond.ts";
import { listeningFailure } from "./microphoneError.ts";

const AUDIBLE = 0.00001;
const MAX_MS_WITHOUT_BLOCK = 3000;
const MAX_MS_WITHOUT_SIGNAL = 6000;

export interface MicrophoneInfo {
  label: string;
  deviceId: string;
  sampleRate: number;
}

export interface CaptureListener {
  /** `block` has 1024 samples of one channel. */
  onFrame: (block: Float32Array, sampleRate: number) => void;
  /** Called every second; `text` is empty when all is well. */
  onWarning: (text: string) => void;
  /** The microphone has failed after it had started. */
  onError: (error: unknown) => void;
}

/** Opens a microphone and passes its sound on until `dispose` is called. */
export class MicrophoneCapture {
  readonly #listener: CaptureListener;
  readonly #releases: (() => void)[] = [];
  #isDisposed = false;

  constructor(listener: CaptureListener) {
    this.#listener = listener;
  }

  /** An empty `deviceId` is the system's default. If the start fails, whatever it has opened is closed again. */
  async start(deviceId: string): Promise<MicrophoneInfo> {
    try {
      return await this.#start(deviceId);
    } catch (error) {
      const wasDisposed = this.#isDisposed;
      this.dispose();
      throw wasDisposed ? listeningFailure("micCancelled") : error;
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const release of this.#releases.splice(0).reverse()) release();
  }

  async #start(deviceId: string): Promise<MicrophoneInfo> {
    const { mediaDevices } = navigator;
    if (!mediaDevices?.getUserMedia) throw listeningFailure("micUnavailable");
    const context = new AudioContext();
    this.#hold(() => void context.close().catch(() => {}));
    const resumed = context.resume();
    resumed.catch(() => {});
    const stream = await mediaDevices.getUserMedia({
      audio: {
        ...(deviceId && { deviceId: { exact: deviceId } }),
        channelCount: { ideal: 1 },
        echoCancellation: true,
        noiseSuppression: true,
        autoGainControl: true,
      },
    });
    this.#hold(() => {
      for (const track of stream.getTracks()) {
        track.onended = null;
        track.stop();
      }
    });
    await resumed;
    if (context.state !== "running") throw listeningFailure("micEngineNotRunning");
    await context.audioWorklet.addModule(captureProcessorUrl);
    const [track] = stream.getAudioTracks();
    if (!track) throw listeningFailure("micNoTrack");
    const lastHeard = this.#connect(context, stream);
    track.onended = () => this.#listener.onError(listeningFailure("micDisconnected"));
    this.#hold(everySecond(() => this.#check(context, track, lastHeard)));
    const { microphone } = getTexts(compactPanelTexts);
    return {
      label: track.label || microphone.defaultLabel,
      deviceId: track.getSettings().deviceId ?? "",
      sampleRate: context.sampleRate,
    };
  }

  /**
   * Has `dispose` undo a step of the start. If `dispose` was called in the meantime, undoes the step at once and
   * throws, which ends the start.
   */
  #hold(release: () => void): void {
    if (this.#isDisposed) {
      release();
      throw listeningFailure("micCancelled");
    }
    this.#releases.push(release);
  }

  /**
   * Starts the flow of sound. The returned object always holds the times of the latest block and of the latest that was
   * not silent.
   */
  #connect(context: AudioContext, stream: MediaStream): { block: number; signal: number } {
    const source = context.createMediaStreamSource(stream);
    const processor = new AudioWorkletNode(context, CAPTURE_PROCESSOR);
    // The browser only runs audio nodes that lead to the loudspeaker. A gain of 0 keeps the user from hearing himself.
    const sink = new GainNode(context, { gain: 0 });
    this.#hold(() => {
      processor.port.onmessage = null;
      processor.port.close();
      for (const node of [source, processor, sink]) node.disconnect();
    });
    source.connect(processor).connect(sink).connect(context.destination);
    const now = performance.now();
    const lastHeard = { block: now, signal: now };
    processor.port.onmessage = ({ data: block }: MessageEvent<Float32Array>) => {
      lastHeard.block = performance.now();
      if (block.some((sample) => Math.abs(sample) > AUDIBLE)) lastHeard.signal = lastHeard.block;
      this.#listener.onFrame(block, context.sampleRate);
    };
    processor.onprocessorerror = () => this.#listener.onError(listeningFailure("micProcessorError"));
    return lastHeard;
  }

  #check(context: AudioContext, track: MediaStreamTrack, lastHeard: { block: number; signal: number }): void {
    const { onError, onWarning } = this.#listener;
    const now = performance.now();
    const { errors } = getTexts(compactPanelTexts);
    if (context.state !== "running") onError(listeningFailure("micEnginePaused"));
    else if (now - lastHeard.block > MAX_MS_WITHOUT_BLOCK) onError(listeningFailure("micNoFrames"));
    else if (track.muted) onWarning(errors.micMuted);
    else onWarning(now - lastHeard.signal > MAX_MS_WITHOUT_SIGNAL ? errors.micSilent : "");
  }
}
