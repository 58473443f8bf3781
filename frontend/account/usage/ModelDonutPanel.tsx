/*
 * Turns usage totals by model into a ring chart with a legend beside it. The panel folds the list
 * into slices, gives each a name, a colour and a share, and hands the same array to the ring and
 * the legend. The index of the slice under the pointer lives in the panel, and both sides report
 * to it, so hovering either one dims the other slices in both.
 */
import { useState } from "react";
import { USAGE_WITHOUT_MODEL } from "../../../shared/api/conversations.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { usageTexts } from "../../shell/i18n/texts/usage.ts";
import { CHART_COLORS } from "./chartColors.ts";
import { buildModelSlices, type ModelUsage } from "./usageFigures.ts";
import { useTokenCount } from "./useTokenCount.ts";

/**
 * In units of the 120 by 120 view box. With the centre at 60 and the widest stroke of 16, the ring
 * reaches 42 + 8 = 50, so a highlighted slice isn't cut off.
 */
const RADIUS = 42;
/**
 * About 263.9. Shares are multiplied by this to get arc lengths.
 */
const CIRCUMFERENCE = 2 * Math.PI * RADIUS;
/**
 * Taken off the end of each arc, so that neighbours don't touch.
 */
const GAP = 2;

interface Slice extends ModelUsage {
  color: string | undefined;
  /** The model's share of all tokens, from 0 to 1. */
  share: number;
}

/**
 * `byModel` must come with the largest model first, because the folding into slices relies on that
 * order. `totalTokens` is what the shares are measured against, so it has to cover the same
 * period.
 */
export function ModelDonutPanel({ byModel, totalTokens }: { byModel: ModelUsage[]; totalTokens: number }) {
  const texts = useTexts(usageTexts);
  const count = useTokenCount();
  const [activeIndex, setActiveIndex] = useState<number>();
  const namesWithoutModel = new Map<string, string>([
    [USAGE_WITHOUT_MODEL.summary, texts.summaries],
    [USAGE_WITHOUT_MODEL.toolResult, texts.toolResults],
  ]);
  // Colours are given after the folding. There are then at most six slices for six colours, so no
  // colour repeats and it can serve as the React key. With a total of 0 each share is 0 instead of
  // NaN.
  const slices = buildModelSlices(byModel, texts.others).map((usage, index) => ({
    ...usage,
    model: namesWithoutModel.get(usage.model) ?? usage.model,
    color: CHART_COLORS[index % CHART_COLORS.length],
    share: totalTokens > 0 ? usage.tokens / totalTokens : 0,
  }));
  if (slices.length === 0) return <p className="py-8 text-center text-list text-muted">{texts.noData}</p>;
  return (
    <div className="flex items-center gap-6">
      <DonutChart
        slices={slices}
        totalTokens={totalTokens}
        activeIndex={activeIndex}
        onHover={setActiveIndex}
      />
      <ul className="grid min-w-0 flex-1 gap-x-8 gap-y-2 tabular-nums @xl:grid-cols-2">
        {slices.map(({ model, color, share, tokens, requests }, index) => (
          <li
            key={color}
            className={classNames(
              "min-w-0 transition-opacity duration-120",
              (activeIndex ?? index) !== index && "opacity-40",
            )}
            onPointerEnter={() => setActiveIndex(index)}
            onPointerLeave={() => setActiveIndex(undefined)}
          >
            <p className="flex items-center gap-2 text-list">
              <span className="size-2 shrink-0 rounded-full" style={{ background: color }} />
              <span title={model} className="flex-1 truncate">
                {model}
              </span>
              <span className="font-medium">{Math.round(share * 100)}%</span>
            </p>
            <p className="pl-4 text-muted text-note">
              {count(tokens)} · {format(texts.requestCount, { count: requests })}
            </p>
          </li>
        ))}
      </ul>
    </div>
  );
}

interface DonutChartProps {
  slices: Slice[];
  totalTokens: number;
  activeIndex: number | undefined;
  onHover: (index: number | undefined) => void;
}

function DonutChart({ slices, totalTokens, activeIndex, onHover }: DonutChartProps) {
  const texts = useTexts(usageTexts);
  const count = useTokenCount();
  const ring = { cx: 60, cy: 60, r: RADIUS, fill: "none" };
  // Where a slice begins, as a length along the ring: the shares before it, added up. With shares
  // of 0.5, 0.3 and 0.2 the third begins at 0.8 × 263.9, about 211.
  const startOf = (index: number) =>
    slices.slice(0, index).reduce((sum, { share }) => sum + share, 0) * CIRCUMFERENCE;
  // Each slice is a whole circle with a single dash. The space after the dash is a full
  // circumference, so the dash can't come round again, and the negative offset moves it forward to
  // its start. A share of 0.5 gives a dash of about 129.9. Circles begin at three o'clock, so the
  // quarter turn back puts the first slice at the top.
  return (
    <div className="relative size-40 shrink-0">
      <svg viewBox="0 0 120 120" className="-rotate-90">
        <title>{texts.byModel}</title>
        <circle {...ring} strokeWidth={13} className="stroke-hover" />
        {slices.map(({ model, color, share }, index) => (
          // biome-ignore lint/a11y/noInteractiveElementToNoninteractiveRole: a circle is no control
          <circle
            key={color}
            {...ring}
            role="img"
            aria-label={`${model} ${Math.round(share * 100)}%`}
            stroke={color}
            strokeWidth={index === activeIndex ? 16 : 13}
            strokeDasharray={`${Math.max(0, share * CIRCUMFERENCE - GAP)} ${CIRCUMFERENCE}`}
            strokeDashoffset={-startOf(index)}
            opacity={(activeIndex ?? index) === index ? 1 : 0.3}
            className="transition-[opacity,stroke-width] duration-120"
            onPointerEnter={() => onHover(index)}
            onPointerLeave={() => onHover(undefined)}
          />
        ))}
      </svg>
      <p className="pointer-events-none absolute inset-0 grid place-content-center text-center">
        <span className="font-semibold text-h3 tabular-nums">{count(totalTokens)}</span>
        <span className="text-muted text-note">{texts.totalTokens}</span>
      </p>
    </div>
  );
}
