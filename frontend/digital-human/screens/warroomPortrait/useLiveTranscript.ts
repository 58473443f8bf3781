import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { type MarlunInstance, withoutClosingMarks } from "../../avatar/MarlunInstance.ts";
import type { TaskPresenter } from "../../requests/TaskPresenter.ts";

const LONGEST_SHOWN = 600;

interface LiveTranscript {
  isSpeaking: boolean;
  /** The request that is being spoken, as far as it has been recognised. */
  text: string;
}

const SILENCE: LiveTranscript = { isSpeaking: false, text: "" };

/**
 * What the avatar is hearing, before it becomes a request. Empty while the agent works or the avatar speaks, because no
 * request is accepted then.
 */
export function useLiveTranscript(
  avatar: MarlunInstance,
  presenter: TaskPresenter,
  isRunning: boolean,
): LiveTranscript {
  const [piece, setPiece] = useState(SILENCE);
  const { phase, heard } = useStore(presenter.store);
  const isFigureSpeaking = useStore(presenter.broadcast.store, ({ count }) => count > 0);
  useEffect(() => {
    const stops = [
      avatar.onVoiceInput(({ status }) => status !== 1 && setPiece({ isSpeaking: status === 0, text: "" })),
      avatar.onRealtimeAsr(({ text }) => setPiece({ isSpeaking: true, text: withoutClosingMarks(text) })),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [avatar]);
  if (isRunning || isFigureSpeaking || phase === "processing") return SILENCE;
  const text = [heard, piece.text].filter(Boolean).join(" ");
  return { ...piece, text: piece.text && text.slice(-LONGEST_SHOWN) };
}
