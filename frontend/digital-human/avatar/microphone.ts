import { create } from "zustand";

interface MicrophoneState {
  phase: "closed" | "opening" | "open";
  /** The microphone stays open, but what it hears is ignored. */
  isPaused: boolean;
}

/**
 * The state of the avatar's microphone. The avatar listens as soon as the microphone is open, and nobody else opens or
 * closes it.
 */
export const useMicrophone = create<MicrophoneState>(() => ({ phase: "closed", isPaused: false }));
