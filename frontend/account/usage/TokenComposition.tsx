/*
 * Draws one set of token counts as a stacked bar with a legend below it. Both are made from the
 * same list of segments but filter it differently: the bar leaves out zeros, while the legend
 * keeps input and output even then.
 */
import { useTexts } from "../../shell/i18n/language.ts";
import { usageTexts } from "../../shell/i18n/texts/usage.ts";
import { CHART_COLORS } from "./chartColors.ts";
import { entryTotalTokens, type UsageCounts } from "./usageRecords.ts";
import { useTokenCount } from "./useTokenCount.ts";

/** How a total splits into input, output and cache. */
export function TokenComposition({ counts }: { counts: UsageCounts }) {
  const texts = useTexts(usageTexts);
  const count = useTokenCount();
  const total = entryTotalTokens(counts);
  // The colour goes by position and is set before any filtering. So output keeps the second colour
  // even when there is no input to show.
  const segments = [
    { label: texts.uncachedInputTokens, value: counts.inputTokens, isAlwaysListed: true },
    { label: texts.outputTokens, value: counts.outputTokens, isAlwaysListed: true },
    { label: texts.cacheReadTokens, value: counts.cacheReadTokens },
    { label: texts.cacheWriteTokens, value: counts.cacheCreationTokens },
  ].map((segment, index) => ({ ...segment, background: CHART_COLORS[index] }));
  // Without usage no bar segment is drawn, so nothing is divided by a total of zero. A segment
  // gets at least 3% of the width: 1 token in 1,000 would otherwise be 0.1% and could not be seen
  // or hovered.
  return (
    <div>
      <div className="flex h-2 overflow-hidden rounded-full bg-hover">
        {segments
          .filter(({ value }) => value > 0)
          .map(({ label, value, background }) => (
            <span
              key={label}
              title={`${label}: ${count(value)}`}
              className="shrink-0"
              style={{ background, width: `${Math.max(3, (value / total) * 100)}%` }}
            />
          ))}
      </div>
      <ul className="mt-2.5 grid grid-cols-2 gap-x-4 gap-y-1 text-note text-secondary tabular-nums">
        {segments
          .filter(({ value, isAlwaysListed }) => value > 0 || isAlwaysListed)
          .map(({ label, value, background }) => (
            <li key={label} className="flex items-center gap-1.5 whitespace-nowrap">
              <span className="size-2 shrink-0 rounded-full" style={{ background }} />
              {label} {count(value)}
            </li>
          ))}
      </ul>
    </div>
  );
}
