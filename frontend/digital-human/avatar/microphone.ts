import { create } from "zustand";

interface MicrophoneState {
  phase: "closed" | "opening" | "open";
  /** The microphone stays open, but what it hears is ignored. */
  isPaused: boolean;
}

/** The avatar's microphone. Only the avatar opens and closes it, and listens as soon as it is open. */
export const useMicrophone = create<MicrophoneState>(() => ({ phase: "closed", isPaused: false }));
