import { create } from "zustand";

interface MicrophoneState {
  phase: "closed" | "opening" | "open";
  /** It stays open, but nobody is heard. */
  isPaused: boolean;
}

/** The figure's microphone. It begins to hear when it is opened; only the figure opens and closes it. */
export const useMicrophone = create<MicrophoneState>(() => ({ phase: "closed", isPaused: false }));
