import { createStore } from "zustand/vanilla";
import {
  HandsFreeVoiceSession,
  initialVoiceSnapshot,
  type OnUtterance,
  type VoiceSnapshot,
} from "./HandsFreeVoiceSession.ts";

export interface HandsFreeVoiceState extends VoiceSnapshot {
  /** The computer's microphones. The browser tells their names only once the user has allowed the page to listen. */
  devices: MediaDeviceInfo[];
  /** The chosen microphone; empty for the system's default. */
  deviceId: string;
  paused: boolean;
}

/**
 * Listens to one microphone at a time and hands over each utterance. After each it hears nothing more until
 * `finishRecognizing` is called. Views should read its store through selectors, since it changes many times a second.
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
    // `mediaDevices` is missing where the page may not use a microphone at all.
    navigator.mediaDevices?.addEventListener("devicechange", list);
    this.#stopFollowing = () => navigator.mediaDevices?.removeEventListener("devicechange", list);
    list();
  }

  /**
   * Listens to this microphone. Without a `deviceId` it takes the one chosen last, or the system's default if that one
   * is gone. An earlier session ends.
   */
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

  /** A pause also holds for microphones that are started later. */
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
      // Without a list of the microphones, the system's default can still be used.
    }
  }
}
