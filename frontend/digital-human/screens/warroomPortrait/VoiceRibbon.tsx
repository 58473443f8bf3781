import "./voiceRibbon.css";

/** For each bar, the duration and the delay of its movement in seconds, so that no two bars move together. */
const BARS = [
  [0.9, 0],
  [0.7, -0.35],
  [1.05, -0.15],
  [0.8, -0.5],
  [1.15, -0.25],
  [0.75, -0.45],
  [0.95, -0.1],
] as const;

/** Moving bars, shown while the avatar hears somebody speak. */
export function VoiceRibbon() {
  return (
    <div aria-hidden className="flex h-11 w-[72px] shrink-0 items-center gap-1">
      {BARS.map(([duration, delay]) => (
        <span
          key={duration}
          className="voice-ribbon-bar h-full w-[5px] rounded-full bg-accent"
          style={{ animationDuration: `${duration}s`, animationDelay: `${delay}s` }}
        />
      ))}
    </div>
  );
}
