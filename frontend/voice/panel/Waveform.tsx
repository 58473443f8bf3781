import type { HandsFreeVoice } from "../listening/HandsFreeVoice.ts";
import { useLevelOf } from "./useLevelOf.ts";

const WAVE_BARS = Array.from({ length: 64 }, (_, index) => ({
  height: Math.round(6 + Math.abs(22 * Math.sin(1.7 * index) + 10 * Math.sin(0.53 * index))),
  delay: `${(index % 16) * 0.12}s`,
}));

/** Moves with what the microphone hears, and rests while it is not listened to. */
export function Waveform({ hands }: { hands: HandsFreeVoice }) {
  const meter = useLevelOf(hands);
  return (
    <div ref={meter} aria-hidden className="voice-wave flex h-16 items-center justify-center gap-1">
      {WAVE_BARS.map(({ height, delay }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the bars never change
        <i key={index} style={{ height: height * 2, animationDelay: delay }} />
      ))}
    </div>
  );
}
