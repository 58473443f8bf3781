import { createStore } from "zustand/vanilla";
import { Signal } from "../../../shared/Signal.ts";
import { listeningFailure, microphoneError } from "../listening/microphoneError.ts";
import { recordMicrophone } from "./recordMicrophone.ts";
import { toWav } from "./toWav.ts";
import { uploadAsr } from "./uploadAsr.ts";

interface RecorderStatus {
  /** "unrecognized": the recording could not be turned into text; `recognize` tries again with the same recording. */
  state: "idle" | "starting" | "recording" | "uploading" | "unrecognized" | "error";
  /** What went wrong, in the states "unrecognized" and "error"; empty in all others. */
  errorMsg: string;
}

/** Turns one utterance after the other into text. The microphone is open only while it records. */
export class VoiceRecorder {
  readonly status = createStore<RecorderStatus>(() => ({ state: "idle", errorMsg: "" }));
  /** The microphone was taken away during a recording. `stopRecording` still gives the words up to then. */
  readonly cutShort = new Signal();
  /** Aborted when the recording is cancelled or fails: closes the microphone and ends the upload. */
  #utterance = new AbortController();
  #finish: (() => Promise<Blob>) | undefined;
  #recording: Blob | undefined;

  /** Settles when the recording has begun, or was cancelled before it could. */
  async startRecording(): Promise<void> {
    const { state } = this.status.getState();
    if (state !== "idle" && state !== "error") return;
    this.#utterance = new AbortController();
    const { signal } = this.#utterance;
    this.#become("starting");
    try {
      this.#finish = await recordMicrophone(signal, {
        onError: () => !signal.aborted && this.#fail("error", listeningFailure("recorderFailed")),
        onEnd: () => !signal.aborted && this.status.getState().state === "recording" && this.cutShort.emit(),
      });
      this.#become("recording");
    } catch (error) {
      if (!signal.aborted) throw this.#fail("error", new Error(microphoneError(error, "recorderNoAccess")));
    }
  }

  /** The words that were said; none once the recording is cancelled. */
  async stopRecording(): Promise<string> {
    const finish = this.#finish;
    if (this.status.getState().state !== "recording" || !finish) {
      throw listeningFailure("recorderNotRecording");
    }
    this.#become("uploading");
    this.#recording = await finish();
    return this.recognize();
  }

  /** Turns the last recording into text. Call it again to try again. */
  async recognize(): Promise<string> {
    const { signal } = this.#utterance;
    if (!this.#recording || signal.aborted) return "";
    this.#become("uploading");
    try {
      const text = await uploadAsr(await toWav(this.#recording), signal);
      this.#become("idle");
      return text;
    } catch (error) {
      if (signal.aborted) return "";
      throw this.#fail("unrecognized", error as Error);
    }
  }

  cancelRecording(): void {
    this.#utterance.abort();
    this.#become("idle");
  }

  #become(state: RecorderStatus["state"]): void {
    this.status.setState({ state, errorMsg: "" });
  }

  #fail(state: "unrecognized" | "error", error: Error): Error {
    if (state === "error") this.#utterance.abort();
    this.status.setState({ state, errorMsg: error.message });
    return error;
  }
}
