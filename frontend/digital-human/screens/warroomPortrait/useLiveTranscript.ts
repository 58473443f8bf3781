import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { type MarlunInstance, withoutClosingMarks } from "../../avatar/MarlunInstance.ts";
import type { TaskPresenter } from "../../requests/TaskPresenter.ts";

const LONGEST_SHOWN = 600;

interface LiveTranscript {
  isSpeaking: boolean;
  /** Of the request that is being spoken, with the pieces that have been recognised before. */
  text: string;
}

const SILENCE: LiveTranscript = { isSpeaking: false, text: "" };

/** What the figure hears, before it has become a request. While it works or speaks itself, nothing becomes one. */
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
