import type { DailyUsageRecord } from "../../../shared/api/conversations.ts";
import { localDay } from "../../../shared/localTime.ts";
import { addTo, EMPTY_CONVERSATION_USAGE, entryTotalTokens, type UsageCounts } from "./usageRecords.ts";

export type Period = "all" | "month" | "week" | "today";

export const BAR_DAYS: Record<Period, number> = { all: 30, month: 30, week: 7, today: 7 };
export const HEAT_LEVELS = 5;
const HEAT_WEEKS = 52;
const DONUT_MAX_SLICES = 6;

export interface ModelUsage {
  model: string;
  requests: number;
  tokens: number;
}

export interface PeriodAggregate extends UsageCounts {
  /** The models by their tokens, the largest first. */
  byModel: ModelUsage[];
  activeDays: number;
}

/** Tokens by local date. */
export type DateTokenMap = ReadonlyMap<string, number>;

/** Local midnight, by the calendar: a day around a change of summer time does not have 24 hours. */
function daysFrom(day: Date, days: number): Date {
  return new Date(day.getFullYear(), day.getMonth(), day.getDate() + days);
}

/** Monday is 0. */
function weekdayIndex(day: Date): number {
  return (day.getDay() + 6) % 7;
}

/** The first day of the period; undefined for "all". */
export function periodStart(period: Period, today: Date): Date | undefined {
  if (period === "all") return undefined;
  const daysBack = { month: today.getDate() - 1, week: weekdayIndex(today), today: 0 };
  return daysFrom(today, -daysBack[period]);
}

/** The last `count` dates, the oldest first. */
export function datesUpTo(last: Date, count: number): string[] {
  return Array.from({ length: count }, (_, index) => localDay(daysFrom(last, index + 1 - count)));
}

export function aggregate(
  records: DailyUsageRecord[],
  startDate: string | undefined,
  endDate: string,
): PeriodAggregate {
  const sum = { ...EMPTY_CONVERSATION_USAGE };
  const models = new Map<string, ModelUsage>();
  let activeDays = 0;
  for (const { date, entries } of records) {
    if (date > endDate || (startDate !== undefined && date < startDate)) continue;
    const before = entryTotalTokens(sum);
    for (const entry of entries) {
      addTo(sum, entry);
      let usage = models.get(entry.model);
      if (!usage) {
        usage = { model: entry.model, requests: 0, tokens: 0 };
        models.set(entry.model, usage);
      }
      usage.requests += entry.requests;
      usage.tokens += entryTotalTokens(entry);
    }
    if (entryTotalTokens(sum) > before) activeDays++;
  }
  return { ...sum, activeDays, byModel: [...models.values()].sort((a, b) => b.tokens - a.tokens) };
}

export function tokensByDate(records: DailyUsageRecord[]): DateTokenMap {
  return new Map(
    records.map(({ date, entries }) => [
      date,
      entries.reduce((sum, entry) => sum + entryTotalTokens(entry), 0),
    ]),
  );
}

interface HeatCell {
  date: string;
  tokens: number;
  level: number;
  isFuture: boolean;
}

/** The days of the heat map, week by week from Monday on. The last week is the current one. */
export function heatCells(dateTokenMap: DateTokenMap, today: Date): HeatCell[] {
  const todayDate = localDay(today);
  const dates = datesUpTo(daysFrom(today, 6 - weekdayIndex(today)), HEAT_WEEKS * 7);
  const tokensOn = (date: string) => dateTokenMap.get(date) ?? 0;
  // The busiest earlier day gets the darkest colour. Today isn't counted, since it is not over yet. On the very first
  // day of use there is no earlier one: 4 times today's tokens then give today a light colour.
  const scale =
    Math.max(...dates.filter((date) => date < todayDate).map(tokensOn)) ||
    4 * Math.max(1, tokensOn(todayDate));
  return dates.map((date) => {
    const isFuture = date > todayDate;
    return { date, tokens: tokensOn(date), level: isFuture ? 0 : heatLevel(tokensOn(date), scale), isFuture };
  });
}

/** The colour level of a day. Only a day without any use gets level 0. */
function heatLevel(tokens: number, scale: number): number {
  return Math.ceil(Math.min(1, tokens / scale) * (HEAT_LEVELS - 1));
}

/** `byModel` has the largest model first. The smallest ones, for which there is no slice left, share the last slice. */
export function buildModelSlices(byModel: ModelUsage[], othersLabel: string): ModelUsage[] {
  if (byModel.length <= DONUT_MAX_SLICES) return byModel;
  const others = { model: othersLabel, requests: 0, tokens: 0 };
  for (const { requests, tokens } of byModel.slice(DONUT_MAX_SLICES - 1)) {
    others.requests += requests;
    others.tokens += tokens;
  }
  return [...byModel.slice(0, DONUT_MAX_SLICES - 1), others];
}
