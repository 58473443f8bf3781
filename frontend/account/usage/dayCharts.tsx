/*
 * Draws tokens per day, as bars for a recent span and as a heat map by week. Both look up their
 * days in the same date map and put them into a common frame with title, date range and tooltip.
 * The frame knows nothing about the charts' data: it finds a day by its `img` role and shows that
 * element's label. One shared function writes these labels, so screen readers and the tooltip get
 * the same text.
 */
import { memo, type PointerEvent, type ReactNode, useState } from "react";
import { localDay } from "../../../shared/localTime.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { usageTexts } from "../../shell/i18n/texts/usage.ts";
import { type DateTokenMap, datesUpTo, heatCells } from "./usageFigures.ts";
import { useTokenCount } from "./useTokenCount.ts";

/**
 * The least distance in pixels between the tooltip's centre and either side of the chart.
 */
const TOOLTIP_MARGIN = 110;
/**
 * Indexed by heat level, from no use to the busiest. The number of entries has to match
 * `HEAT_LEVELS`, or some days would get no colour.
 */
const HEAT_COLORS = ["bg-border", "bg-accent/30", "bg-accent/50", "bg-accent/75", "bg-accent"];

interface ChartProps {
  dateTokenMap: DateTokenMap;
  today: Date;
}

/**
 * A day without a record still gets a bar, with 0 tokens, so the axis has no holes.
 */
export function UsageDailyBar({ dateTokenMap, today, days }: ChartProps & { days: number }) {
  const texts = useTexts(usageTexts);
  const describe = useDayDescription();
  const bars = datesUpTo(today, days).map((date) => ({ date, tokens: dateTokenMap.get(date) ?? 0 }));
  // At least 1, so that a span without any use doesn't lead to a scale of 0.
  const scale = Math.max(1, ...bars.map(({ tokens }) => tokens));
  // Heights are relative to the busiest day shown. Any use gets at least 12%: 500 tokens beside a
  // peak of 10,000 would be 5% and hard to hit with the pointer. A day without use is a line of 2
  // pixels, as React reads a plain number as pixels.
  return (
    <DayChart
      title={texts.dailyTitle}
      aside={format(texts.dailySubtitle, { days })}
      first={bars[0]?.date}
      today={today}
    >
      <div className={classNames("flex min-h-16 flex-1 items-end", days > 7 ? "gap-0.5" : "gap-1.5")}>
        {bars.map(({ date, tokens }) => (
          <span
            key={date}
            role="img"
            aria-label={describe(date, tokens)}
            className={classNames(
              "flex-1 rounded-t-xs",
              tokens > 0 ? "bg-accent/75 hover:bg-accent" : "bg-border",
            )}
            style={{ height: tokens > 0 ? `${Math.max(12, Math.round((tokens / scale) * 100))}%` : 2 }}
          />
        ))}
      </div>
    </DayChart>
  );
}

/** Always shows the past year. `memo` keeps it from being drawn again when the user chooses another period. */
export const UsageHeatmap = memo(function UsageHeatmap({ dateTokenMap, today }: ChartProps) {
  const texts = useTexts(usageTexts);
  const describe = useDayDescription();
  const cells = heatCells(dateTokenMap, today);
  const legend = (
    <>
      {texts.heatmapLegendLess}
      {HEAT_COLORS.map((color) => (
        <span key={color} className={`size-2 rounded-xs ${color}`} />
      ))}
      {texts.heatmapLegendMore}
    </>
  );
  // The grid fills column by column with seven rows. The weekday names come first and take the
  // first column, then each week takes one. Future days stay as empty elements without a role,
  // which keeps the columns aligned and gives them no tooltip. Only rows 0, 2 and 4 show their
  // name.
  return (
    <DayChart title={texts.heatmapTitle} aside={legend} first={cells[0]?.date} today={today}>
      <div className="grid flex-1 grid-flow-col grid-cols-[auto_repeat(52,minmax(0,1fr))] grid-rows-[repeat(7,auto)] content-end gap-0.5">
        {texts.heatmapWeekdays.map((weekday, row) => (
          <span key={weekday} className="h-0 self-center pr-1 text-muted text-note leading-0">
            {row % 2 === 0 && row < 6 && weekday}
          </span>
        ))}
        {cells.map(({ date, tokens, level, isFuture }) =>
          isFuture ? (
            <span key={date} />
          ) : (
            <span
              key={date}
              role="img"
              aria-label={describe(date, tokens)}
              className={`aspect-square rounded-xs ${HEAT_COLORS[level]}`}
            />
          ),
        )}
      </div>
    </DayChart>
  );
});

/**
 * Returns the function that words a day, such as "2026.03.04" with its token count, or a text
 * without a count when there was no use.
 */
function useDayDescription() {
  const { heatmapTooltipUsed, heatmapTooltipNoData } = useTexts(usageTexts);
  const count = useTokenCount();
  return (day: string, tokens: number) => {
    const date = day.replaceAll("-", ".");
    return tokens > 0
      ? format(heatmapTooltipUsed, { date, tokens: count(tokens) })
      : format(heatmapTooltipNoData, { date });
  };
}

interface DayChartProps {
  title: string;
  aside: ReactNode;
  first: string | undefined;
  today: Date;
  /** The days. Each is an element with `role="img"`, whose `aria-label` is also shown as the tooltip. */
  children: ReactNode;
}

function DayChart({ title, aside, first = "", today, children }: DayChartProps) {
  const [hover, setHover] = useState<{ text: string; top: number; left: number }>();
  // One handler serves all days, because `pointerover` bubbles up to the figure. Moving onto
  // anything that isn't a day, such as the title or a gap, hides the tooltip.
  const follow = ({ target, currentTarget }: PointerEvent<HTMLElement>) => {
    const day = target as HTMLElement;
    if (day.role !== "img") return setHover(undefined);
    // Both boxes are relative to the window, so the chart's own position is subtracted to place
    // the tooltip inside the figure.
    const [chart, box] = [currentTarget.getBoundingClientRect(), day.getBoundingClientRect()];
    const centre = box.left + box.width / 2 - chart.left;
    // Keeps the centre away from the sides. In a chart 600 wide, a day at 20 gets its tooltip at
    // 110 and one at 580 gets it at 490. Below a width of 220 the left limit wins.
    const left = Math.max(TOOLTIP_MARGIN, Math.min(centre, chart.width - TOOLTIP_MARGIN));
    setHover({ text: day.ariaLabel ?? "", top: box.top - chart.top - 4, left });
  };
  // Turns "2026-03-04" into "03/04". The empty default of `first` stays empty.
  const monthAndDay = (date: string) => date.slice(5).replace("-", "/");
  return (
    <figure
      aria-label={title}
      className="relative flex min-w-0 flex-col"
      onPointerOver={follow}
      onPointerLeave={() => setHover(undefined)}
    >
      <div className="mb-3 flex items-baseline justify-between gap-2">
        <h3 className="font-medium text-list">{title}</h3>
        <p className="flex items-center gap-1 text-muted text-note">{aside}</p>
      </div>
      {children}
      <p className="mt-1.5 flex justify-between text-muted text-note tabular-nums">
        <span>{monthAndDay(first)}</span>
        <span>{monthAndDay(localDay(today))}</span>
      </p>
      {hover && (
        <p
          role="tooltip"
          className="pointer-events-none absolute z-10 -translate-x-1/2 -translate-y-full whitespace-nowrap rounded-badge bg-primary px-2 py-1 text-canvas text-note"
          style={{ top: hover.top, left: hover.left }}
        >
          {hover.text}
        </p>
      )}
    </figure>
  );
}
