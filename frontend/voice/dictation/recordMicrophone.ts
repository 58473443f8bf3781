import { createLogger } from "../../shell/logging/logger.ts";
import { listeningFailure } from "../listening/microphoneError.ts";

const log = createLogger("voice");

const AUDIO_CAPTURE_CONSTRAINTS: MediaTrackConstraints = {
  channelCount: { ideal: 1 },
  sampleRate: { ideal: 48_000 },
  echoCancellation: { ideal: true },
  noiseSuppression: { ideal: true },
  autoGainControl: { ideal: true },
};
/** The first format that the browser can record is used. If it can record none of them, it chooses one itself. */
const FORMATS = ["audio/webm;codecs=opus", "audio/webm", "audio/mp4;codecs=opus", "audio/mp4"];
const BITS_PER_SECOND = 128_000;

interface RecordingEvents {
  onError: () => void;
  /** The recording has ended: it was stopped, or the microphone was taken away. */
  onEnd: () => void;
}

/**
 * Starts a recording and returns the function that ends it, which resolves with the sound. Aborting `signal` throws the
 * recording away. Either closes the microphone.
 */
export async function recordMicrophone(
  signal: AbortSignal,
  { onError, onEnd }: RecordingEvents,
): Promise<() => Promise<Blob>> {
  await checkMicrophone();
  const stream = await navigator.mediaDevices.getUserMedia({ audio: AUDIO_CAPTURE_CONSTRAINTS });
  const release = () => {
    for (const track of stream.getTracks()) track.stop();
  };
  if (signal.aborted) release();
  signal.throwIfAborted();
  signal.addEventListener("abort", release);
  log.info("capture settings:", stream.getAudioTracks()[0]?.getSettings());

  const mimeType = FORMATS.find((format) => MediaRecorder.isTypeSupported(format));
  const recorder = new MediaRecorder(stream, {
    audioBitsPerSecond: BITS_PER_SECOND,
    ...(mimeType && { mimeType }),
  });
  const chunks: Blob[] = [];
  recorder.ondataavailable = ({ data }) => chunks.push(data);
  recorder.onerror = onError;
  const ended = new Promise<void>((resolve) => {
    recorder.onstop = () => resolve();
  });
  void ended.then(onEnd);
  recorder.start();
  return async () => {
    if (recorder.state !== "inactive") recorder.stop();
    await ended;
    release();
    return new Blob(chunks, { type: recorder.mimeType });
  };
}

async function checkMicrophone(): Promise<void> {
  const { mediaDevices } = navigator;
  if (!mediaDevices?.enumerateDevices) throw listeningFailure("recorderUnsupported");
  const devices = await mediaDevices.enumerateDevices();
  if (!devices.some(({ kind }) => kind === "audioinput")) throw listeningFailure("recorderNoDevice");
}
