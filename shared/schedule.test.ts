import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { computeScheduledTaskNextRun, type TaskSchedule } from "./schedule.ts";

// In 2027 its clocks go forward on 28 March and back on 31 October. 4 January is a Monday.
beforeAll(() => void vi.stubEnv("TZ", "Europe/Berlin"));
afterAll(() => void vi.unstubAllEnvs());

const at = (frequency: TaskSchedule["frequency"], hour: number, minute: number, dayOfWeek?: number) => ({
  frequency,
  time: { hour, minute },
  dayOfWeek,
});
const every = (value: number, unit: string) => ({ frequency: "interval", interval: { value, unit } });

test.each<[object, string, string | undefined]>([
  [every(90, "seconds"), "01-04T10:00:00.5", "01-04T10:01:30.5"],
  [every(1_440, "minutes"), "01-04T10:00", "01-05T10:00"],
  [at("hourly", 5, 30), "01-04T10:29:59", "01-04T10:30"],
  [at("hourly", 5, 30), "01-04T10:30", "01-04T11:30"],
  [{ frequency: "daily" }, "01-04T08:59", "01-04T09:00"],
  [{ frequency: "daily" }, "01-31T09:00", "02-01T09:00"],
  [{ frequency: "weekly" }, "01-04T09:30", "01-11T09:00"],
  [at("weekly", 18, 0, 0), "01-05T12:00", "01-10T18:00"],
  [at("weekdays", 9, 0), "01-08T10:00", "01-11T09:00"],
  // The clock changes
  [at("daily", 9, 0), "03-27T09:00", "03-28T09:00+02:00"],
  [at("daily", 2, 30), "03-27T12:00", "03-28T03:30+02:00"],
  [at("daily", 2, 30), "10-31T02:10+01:00", "11-01T02:30"],
  [at("hourly", 0, 30), "10-31T02:10+01:00", "10-31T02:30+01:00"],
  [{ frequency: "once", date: "2027-03-28" }, "01-04T10:00", "03-28T09:00+02:00"],
  [{ ...at("once", 15, 30), date: "2027-01-04" }, "01-04T10:00", "01-04T15:30"],
  // No next run
  [{ frequency: "once", date: "2027-01-04" }, "01-04T09:00", undefined],
  [{ frequency: "once", date: "tomorrow" }, "01-04T09:00", undefined],
  [{ frequency: "manual" }, "01-04T10:00", undefined],
  [every(0, "seconds"), "01-04T10:00", undefined],
  [every(1.5, "minutes"), "01-04T10:00", undefined],
  [every(1, "hours"), "01-04T10:00", undefined],
  [at("daily", -30, 0), "01-04T10:00", undefined],
  [at("hourly", 0, -90), "01-04T10:00", undefined],
  [at("weekly", 9, 0, -9), "01-04T10:00", undefined],
])("%j from %s next runs at %s", (schedule, from, next) => {
  const time = (text: string) => Date.parse(`2027-${text}`);
  expect(computeScheduledTaskNextRun(schedule as TaskSchedule, "active", time(from))).toBe(
    next && time(next),
  );
  expect(computeScheduledTaskNextRun(schedule as TaskSchedule, "paused", time(from))).toBeUndefined();
});
