import { afterAll, expect, test } from "vitest";
import { setLanguage } from "../../shell/i18n/language.ts";
import { formatCoarseRelativeTime, formatRelativeTime } from "./relativeTime.ts";

setLanguage("en-US");
afterAll(() => setLanguage("system"));

const now = new Date(2026, 2, 10, 0, 30).getTime();
const minutes = 60_000;
const hours = 60 * minutes;
const days = 24 * hours;

// Where the clocks change in these months, a day may have an hour less.
const at = (...date: [number, number, number, number, number]) => new Date(...date).getTime();

test.each([
  [now + 30_000, "just now"],
  [now - 59 * minutes - 59_000, "59 min ago"],
  [now - hours, "Yesterday 23:30"],
  [at(2026, 2, 7, 0, 30), "Mar 7 00:30"],
  [at(2025, 11, 30, 0, 30), "Dec 30, 2025 00:30"],
])("a message of %i was written %s", (writtenAt, text) => {
  expect(formatRelativeTime(writtenAt, now)).toBe(text);
});

test("a message of the same day shows its time", () => {
  const noon = new Date(2026, 2, 10, 12).getTime();
  expect(formatRelativeTime(noon - hours, noon)).toBe("11:00");
});

test.each([
  [-30_000, "just now"],
  [24 * hours - 1, "23 h ago"],
  [24 * hours, "1 d ago"],
  [65 * days, "2 mo ago"],
  [800 * days, "2 y ago"],
])("a conversation %i ms old changed %s", (age, text) => {
  expect(formatCoarseRelativeTime(now - age, now)).toBe(text);
});
