/*
 * Shows token usage as key figures, day charts and a split by model. Records come from the usage
 * store and conversations from the chat store. The chosen period decides the start date, from
 * which the sums and the conversation count follow. The tokens by date are worked out from all
 * records instead, so the day charts pick their own range. A fetch started on mount updates the
 * store, and the figures are then derived again.
 */
import { ArrowLeftRight, CalendarCheck, ChartPie, type LucideIcon, MessagesSquare, Zap } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { localDay } from "../../../shared/localTime.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { SettingsSectionHeader } from "../../settings/views/SettingsSectionHeader.tsx";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { usageTexts } from "../../shell/i18n/texts/usage.ts";
import { SegmentedControl } from "../../shell/ui/SegmentedControl.tsx";
import { UsageDailyBar, UsageHeatmap } from "./dayCharts.tsx";
import { ModelDonutPanel } from "./ModelDonutPanel.tsx";
import { TokenComposition } from "./TokenComposition.tsx";
import { aggregate, BAR_DAYS, type Period, periodStart, tokensByDate } from "./usageFigures.ts";
import { entryTotalTokens, type UsageCounts } from "./usageRecords.ts";
import { useUsageStatsStore } from "./usageStatsStore.ts";
import { useTokenCount } from "./useTokenCount.ts";

/**
 * The frame shared by the three sections. Each adds its own grid classes where it needs them.
 */
const card = "rounded-card border border-border bg-card p-4";

/**
 * The usage dashboard. It first draws the figures stored in the page. The host's follow later, because the host reads
 * every session file for them.
 */
export default function UsageSection() {
  // The `today` below is taken once, when the section mounts. A new Date on each render would
  // change the dependencies of the memos and the props of the heat map, and all of them would be
  // worked out again each time.
  const { t } = useI18n();
  const texts = useTexts(usageTexts);
  const count = useTokenCount();
  const records = useUsageStatsStore((state) => state.records);
  const conversationIndex = useChatStore((state) => state.conversationIndex);
  const [period, setPeriod] = useState<Period>("all");
  const [today] = useState(() => new Date());
  // Runs once per mount. `void` makes the effect return undefined, because React would take any
  // other return value for a cleanup function.
  useEffect(() => void useUsageStatsStore.getState().fetchFromServer(), []);

  // Undefined for "all", which the two calculations below treat as no lower limit.
  const start = useMemo(() => periodStart(period, today), [period, today]);
  // Records carry local dates as text, so the limits are turned into the same form. Both ends are
  // included. On Wednesday 2026-03-04 the week runs from "2026-03-02" to "2026-03-04".
  const sums = useMemo(
    () => aggregate(records, start && localDay(start), localDay(today)),
    [records, start, today],
  );
  // Doesn't depend on the period. The map therefore stays the same object when the period changes,
  // which is what lets the memoised heat map skip that render.
  const dateTokenMap = useMemo(() => tokensByDate(records), [records]);
  // A conversation counts by its last update alone, so one begun earlier and continued within the
  // period is included. Here the limit is a time in milliseconds, and 0 stands in for a missing
  // start.
  const conversations = useMemo(
    () =>
      [...conversationIndex.values()].filter(({ updatedAt }) => updatedAt >= (start?.getTime() ?? 0)).length,
    [conversationIndex, start],
  );
  const total = entryTotalTokens(sums);
  const periods = (
    <SegmentedControl
      label={texts.period}
      value={period}
      onChange={setPeriod}
      options={[
        { value: "all", label: texts.periodAll },
        { value: "month", label: texts.periodMonth },
        { value: "week", label: texts.periodWeek },
        { value: "today", label: texts.periodToday },
      ]}
    />
  );
  // The notice about missing data depends on all records, not on the period: a quiet week in a
  // used account shows zeros without it. An empty list of records shows it too, since `every` is
  // true for an empty list.
  return (
    <div className="@container space-y-4">
      <SettingsSectionHeader title={t.settings.usage} description={texts.subtitle} action={periods} />
      {records.every(({ entries }) => entries.length === 0) && (
        <p className="rounded-card border border-border-strong border-dashed py-4 text-center text-list text-muted">
          {texts.noData}
        </p>
      )}
      <section className={`${card} grid gap-x-6 gap-y-4 @xl:grid-cols-2`}>
        <div className="flex flex-col justify-between gap-3">
          <dl>
            <dt className="text-list text-muted">{texts.totalTokens}</dt>
            <dd title={total.toLocaleString("en-US")} className="font-semibold text-welcome tabular-nums">
              {count(total)}
            </dd>
          </dl>
          <TokenComposition counts={sums} />
        </div>
        <dl className="grid grid-cols-2 gap-2">
          <MetricTile icon={ArrowLeftRight} label={texts.requests} value={sums.requests} />
          <MetricTile icon={Zap} label={texts.cacheHitRate} value={cacheHitRate(sums)} />
          <MetricTile icon={CalendarCheck} label={texts.activeDays} value={sums.activeDays} />
          <MetricTile icon={MessagesSquare} label={texts.conversations} value={conversations} />
        </dl>
      </section>
      <section className={`${card} grid gap-x-6 gap-y-5 @2xl:grid-cols-[11rem_minmax(0,1fr)]`}>
        <UsageDailyBar dateTokenMap={dateTokenMap} today={today} days={BAR_DAYS[period]} />
        <UsageHeatmap dateTokenMap={dateTokenMap} today={today} />
      </section>
      <section className={card}>
        <h3 className="flex items-center gap-1.5 font-medium text-list">
          <ChartPie size={14} className="text-muted" />
          {texts.byModel}
        </h3>
        <ModelDonutPanel byModel={sums.byModel} totalTokens={total} />
      </section>
    </div>
  );
}

/**
 * The part of all input that was read from the cache, as a percentage with at most one decimal.
 * With 1,000 uncached, 3,000 read and 500 written tokens it is 3,000 / 4,500, which is rounded as
 * 667 and divided by 10 to give 66.7%. Output doesn't count, and without any input the result is
 * 0%.
 */
function cacheHitRate({ inputTokens, cacheReadTokens, cacheCreationTokens }: UsageCounts): string {
  const read = inputTokens + cacheReadTokens + cacheCreationTokens;
  return `${read > 0 ? Math.round((cacheReadTokens / read) * 1000) / 10 : 0}%`;
}

/**
 * The value is shown as it comes, so a caller that needs a unit passes finished text, as the cache
 * hit rate does. It renders a `dt` and a `dd` and therefore belongs inside a `dl`.
 */
function MetricTile({
  icon: Icon,
  label,
  value,
}: {
  icon: LucideIcon;
  label: string;
  value: string | number;
}) {
  return (
    <div className="rounded-row bg-sunken px-3 py-2">
      <dt className="flex items-center gap-1.5 text-muted text-note">
        <Icon size={13} />
        {label}
      </dt>
      <dd className="mt-0.5 font-semibold text-h2 tabular-nums">{value}</dd>
    </div>
  );
}
