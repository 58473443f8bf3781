import { useEffect, useState } from "react";
import type { MarlunInstance } from "../../avatar/MarlunInstance.ts";

const LONGEST_SHOWN = 600;

interface LiveTranscript {
  isSpeaking: boolean;
  /** Of the utterance that is being recognised. */
  text: string;
}

/** What the figure hears, before it has become a request. */
export function useLiveTranscript(avatar: MarlunInstance): LiveTranscript {
  const [heard, setHeard] = useState<LiveTranscript>({ isSpeaking: false, text: "" });
  useEffect(() => {
    const stops = [
      avatar.onVoiceInput(({ status }) => status !== 1 && setHeard({ isSpeaking: status === 0, text: "" })),
      avatar.onRealtimeAsr(({ text }) => setHeard({ isSpeaking: true, text: text.slice(-LONGEST_SHOWN) })),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [avatar]);
  return heard;
}
