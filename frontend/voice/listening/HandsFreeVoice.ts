import { createStore } from "zustand/vanilla";
import {
  HandsFreeVoiceSession,
  initialVoiceSnapshot,
  type OnUtterance,
  type VoiceSnapshot,
} from "./HandsFreeVoiceSession.ts";

export interface HandsFreeVoiceState extends VoiceSnapshot {
  /** The computer's inputs; they have names once the microphone has been allowed. */
  devices: MediaDeviceInfo[];
  /** The one that was chosen; empty for the system's default. */
  deviceId: string;
  paused: boolean;
}

/**
 * One microphone at a time, for whoever wants to hear utterances: call `finishRecognizing` after each, or the next is
 * never heard. Views read its store through selectors.
 */
export class HandsFreeVoice {
  readonly store = createStore<HandsFreeVoiceState>(() => ({
    ...initialVoiceSnapshot,
    devices: [],
    deviceId: "",
    paused: false,
  }));
  readonly #onUtterance: OnUtterance;
  readonly #stopFollowing: () => void;
  #session: HandsFreeVoiceSession | undefined;

  constructor(onUtterance: OnUtterance) {
    this.#onUtterance = onUtterance;
    const list = () => void this.#listDevices();
    // Missing where the page may not use a microphone at all.
    navigator.mediaDevices?.addEventListener("devicechange", list);
    this.#stopFollowing = () => navigator.mediaDevices?.removeEventListener("devicechange", list);
    list();
  }

  /** Listens on the device, or again on the one that was chosen last, if it is still there; an earlier session ends. */
  async start(deviceId = this.#chosenDevice()): Promise<void> {
    this.stop();
    this.store.setState({ deviceId });
    const isCurrent = () => this.#session === session;
    const session = new HandsFreeVoiceSession(
      (snapshot) => isCurrent() && this.store.setState(snapshot),
      (...utterance) => isCurrent() && this.#onUtterance(...utterance),
    );
    this.#session = session;
    session.setPaused(this.store.getState().paused);
    await session.start(deviceId);
    if (isCurrent()) await this.#listDevices();
  }

  stop(): void {
    this.#session?.dispose();
    this.#session = undefined;
    this.store.setState({ ...initialVoiceSnapshot, microphone: undefined });
  }

  /** Holds for later sessions too. */
  setPaused(paused: boolean): void {
    this.store.setState({ paused });
    this.#session?.setPaused(paused);
  }

  finishRecognizing(): void {
    this.#session?.finishRecognizing();
  }

  dispose(): void {
    this.#stopFollowing();
    this.stop();
  }

  #chosenDevice(): string {
    const { devices, deviceId } = this.store.getState();
    return devices.some((device) => device.deviceId === deviceId) ? deviceId : "";
  }

  async #listDevices(): Promise<void> {
    try {
      const all = await navigator.mediaDevices.enumerateDevices();
      this.store.setState({ devices: all.filter(({ kind }) => kind === "audioinput") });
    } catch {
      // The system's default can be used without a list.
    }
  }
}
