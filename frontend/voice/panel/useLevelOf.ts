import { useEffect, useRef } from "react";
import type { HandsFreeVoice, HandsFreeVoiceState } from "../listening/HandsFreeVoice.ts";

/** For an element whose styles follow `--level`. It changes ten times a second, so nothing is drawn anew for it. */
export function useLevelOf(hands: HandsFreeVoice) {
  const meter = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const show = ({ level, paused, phase }: HandsFreeVoiceState) => {
      const isLive = !paused && (phase === "idle" || phase === "capturing");
      meter.current?.style.setProperty("--level", isLive ? level.toFixed(2) : "0");
      meter.current?.classList.toggle("is-resting", !isLive);
    };
    show(hands.store.getState());
    return hands.store.subscribe(show);
  }, [hands]);
  return meter;
}
