/*
 * Checks the usage figures from recording to display: adding turns, merging the host's history,
 * packing for storage, and the calculations behind the charts. The cases use small made-up records
 * and call the functions directly, without a store or a component. Those that depend on the
 * calendar pass in their own date, and the summer time cases also set the time zone.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { DailyUsageEntry } from "../../../shared/api/conversations.ts";
import { localDay } from "../../../shared/localTime.ts";
import { packUsage, unpackUsage } from "./storedUsage.ts";
import { aggregate, buildModelSlices, datesUpTo, heatCells, periodStart } from "./usageFigures.ts";
import {
  aggregateConversationTotals,
  MAX_DAYS,
  mergeConversationTotals,
  withHostHistory,
  withTurn,
} from "./usageRecords.ts";

// The time zone set by one test would otherwise carry over into the next.
afterEach(() => vi.unstubAllEnvs());

/**
 * Only input tokens vary and the other counts are 0, which keeps the expected sums easy to follow.
 */
const entry = (
  conversationId: string,
  model: string,
  inputTokens: number,
  requests = 1,
): DailyUsageEntry => ({
  usageSchemaVersion: 2,
  conversationId,
  model,
  requests,
  inputTokens,
  outputTokens: 0,
  cacheReadTokens: 0,
  cacheCreationTokens: 0,
});
const day = (date: string, ...entries: DailyUsageEntry[]) => ({ date, entries });

test("turns add up by model and conversation, leave the earlier state as it was, and push the oldest day out", () => {
  const before = [day("2026-03-02", entry("a", "m", 10))];
  const after = withTurn(
    withTurn(before, "2026-03-02", entry("a", "m", 5)),
    "2026-03-02",
    entry("a", "n", 1),
  );
  // The same model in the same conversation is added up: 10 + 5 tokens and 1 + 1 requests. Another
  // model gets an entry of its own.
  expect(after).toEqual([day("2026-03-02", entry("a", "m", 15, 2), entry("a", "n", 1))]);
  expect(before).toEqual([day("2026-03-02", entry("a", "m", 10))]);

  // Fills the history to its limit, ending on 1 March (months count from 0). One more day must
  // then push out exactly one.
  const dates = datesUpTo(new Date(2026, 2, 1), MAX_DAYS);
  // The days go in with the newest first, yet the result is expected with the oldest first. So the
  // order of the input must not decide which day is dropped.
  const full = withTurn(
    dates.toReversed().map((date) => day(date)),
    "2026-03-02",
    entry("a", "m", 1),
  );
  expect(full.map(({ date }) => date)).toEqual([...dates.slice(1), "2026-03-02"]);
});

test("the host's history replaces what it names, and neither a deleted conversation nor a newer turn is lost", () => {
  const own = [
    day("2026-03-01", entry("known", "m", 10), entry("deleted", "m", 7), entry("running", "m", 30)),
  ];
  const history = [
    day("2026-03-01", entry("known", "m", 12), entry("running", "m", 20)),
    day("2026-03-02", entry("known", "m", 1)),
  ];
  // "known" takes the host's figures, 12 + 1 = 13. "deleted" is missing from the host's history
  // and keeps its 7. "running" is named in the set and keeps its own 30, although the host has
  // only 20.
  const merged = withHostHistory(own, history, new Set(["running"]));
  const totals = aggregateConversationTotals(merged);
  expect(totals).toMatchObject({
    known: { inputTokens: 13 },
    deleted: { inputTokens: 7 },
    running: { inputTokens: 30 },
  });
  // Merging the earlier totals with the new ones must not count anything twice: "known" stays at
  // 13 and doesn't become 23.
  expect(mergeConversationTotals(aggregateConversationTotals(own), totals)).toEqual(totals);
});

test("a busy year is stored in a fraction of the page's storage, and comes back the same", () => {
  const conversations = Array.from({ length: 50 }, () => crypto.randomUUID());
  const counts = { outputTokens: 2345, cacheReadTokens: 34_567, cacheCreationTokens: 456 };
  // 50 conversations on 365 days make 18,250 entries. The limit below leaves about 33 characters
  // for each, less than a single conversation id of 36, so it can only hold if ids aren't
  // repeated.
  const records = datesUpTo(new Date(), 365).map((date) =>
    day(date, ...conversations.map((id) => ({ ...entry(id, "deepseek-v4", 12_345, 7), ...counts }))),
  );
  const usage = { records, conversationTotals: aggregateConversationTotals(records) };
  const text = packUsage(usage);
  expect(text.length).toBeLessThan(600_000);
  expect(unpackUsage(text)).toEqual(usage);
  // Text that was cut off is no longer valid JSON and must give empty records instead of an error.
  expect(unpackUsage(text.slice(0, 100)).records).toEqual([]);
});

// Going back in steps of 24 hours would fail here. From 00:30 on 30 March in Berlin it lands at
// 23:30 on the 28th and skips the 29th. From 23:30 on 25 October it lands at 00:30 on the same
// day, which would then appear twice.
test.each([
  ["Europe/Berlin", "2026-03-30T00:30", "2026-03-30", ["2026-03-28", "2026-03-29", "2026-03-30"]],
  ["Europe/Berlin", "2026-10-25T23:30", "2026-10-19", ["2026-10-23", "2026-10-24", "2026-10-25"]],
  // This day has no midnight.
  ["America/Santiago", "2026-09-07T00:10", "2026-09-07", ["2026-09-05", "2026-09-06", "2026-09-07"]],
])(
  "around a change of summer time in %s, at %s, no day is missing or twice there",
  (zone, time, monday, lastDays) => {
    vi.stubEnv("TZ", zone);
    const today = new Date(time);
    // Makes sure that the time zone really took effect. In UTC the cases below would pass without
    // testing a change of time.
    expect(today.getTimezoneOffset()).not.toBe(0);
    expect(datesUpTo(today, 3)).toEqual(lastDays);
    expect(localDay(periodStart("week", today) as Date)).toBe(monday);
    const cells = heatCells(new Map(), today);
    // 52 weeks of 7 different dates. Cell 357 = 51 × 7 is the Monday of the current week.
    expect(new Set(cells.map(({ date }) => date)).size).toBe(364);
    expect(cells[357]?.date).toBe(monday);
    expect(cells.findLast(({ isFuture }) => !isFuture)?.date).toBe(lastDays[2]);
  },
);

test.each([
  ["a first day", { "2026-03-04": 900 }, [0, 0, 1]],
  ["a record day", { "2026-03-02": 1, "2026-03-03": 100, "2026-03-04": 900 }, [1, 4, 4]],
  ["a day in the future", { "2026-03-03": 100, "2026-03-05": 900 }, [0, 4, 0]],
])("heat levels up to today with %s", (_, tokens, levels) => {
  // 4 March 2026 is a Wednesday, so the last seven cells hold three days up to today and four
  // future ones at level 0. On a first day the scale is 4 × 900, which gives level 1. Otherwise
  // the busiest earlier day sets it: with 100, a single token rounds up to level 1 and today's 900
  // is capped at 4.
  const cells = heatCells(new Map(Object.entries(tokens)), new Date(2026, 2, 4));
  expect(cells.slice(357).map(({ level }) => level)).toEqual([...levels, 0, 0, 0, 0]);
});

test("a period counts its own days only, and the smallest models share the last slice", () => {
  const models = [..."abcdefgh"].map((model) => entry("c", model, model === "h" ? 50 : 10));
  const records = [
    day("2026-03-05", entry("c", "late", 999)),
    day("2026-03-01", entry("c", "early", 999)),
    day("2026-03-02", ...models),
    day("2026-03-03"),
  ];
  // "early" and "late" lie just outside the limits. The eight models within them add up to 7 × 10
  // + 50 = 120, and 3 March has no entries, so only one day is active.
  const sums = aggregate(records, "2026-03-02", "2026-03-04");
  expect(sums).toMatchObject({ requests: 8, inputTokens: 120, activeDays: 1 });
  // Eight models are too many for six slices. Five keep their own, and the last three share one
  // with 3 × 10 = 30. Models with equal tokens stay in the order in which they came.
  const slices = buildModelSlices(sums.byModel, "others");
  expect(slices.map(({ model, tokens }) => `${model} ${tokens}`)).toEqual([
    "h 50",
    "a 10",
    "b 10",
    "c 10",
    "d 10",
    "others 30",
  ]);
});
