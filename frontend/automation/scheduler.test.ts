import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { TAB_ENTERED } from "../../shared/pages.ts";
import type { ScheduledTask, ScheduledTaskRun } from "../../shared/schedule.ts";
import { realtimeClient } from "../shell/api/RealtimeClient.ts";
import { flushPage } from "../shell/pageLifecycle.ts";
import { mergeTask } from "./mergeTask.ts";
import { readLeftWaiting, SchedulerEngine } from "./SchedulerEngine.ts";
import { useScheduleStore } from "./scheduleStore.ts";

const MINUTE = 60_000;
const NOON = Date.parse("2027-01-04T12:00");

const tenMinutes = { frequency: "interval", interval: { value: 10, unit: "minutes" } } as const;
const taskWith = (more: Partial<ScheduledTask> = {}): ScheduledTask => ({
  id: "report",
  name: "日报",
  prompt: "汇总询盘",
  schedule: tenMinutes,
  status: "active",
  workspacePath: "/work",
  projectId: "p",
  createdAt: 0,
  updatedAt: 0,
  runs: [],
  totalRuns: 0,
  ...more,
});
const run = (id: string, startedAt: number, more: Partial<ScheduledTaskRun> = {}): ScheduledTaskRun => ({
  id,
  scheduledTaskId: "report",
  conversationId: id,
  startedAt,
  status: "running",
  ...more,
});

beforeEach(() => {
  vi.useFakeTimers({ now: NOON });
  useScheduleStore.setState({ tasks: {} });
});
afterEach(() => void vi.useRealTimers());

test("a task never runs twice at once, its next run counts from the end, and after a sleep it runs once", async () => {
  const ends: (() => void)[] = [];
  const engine = new SchedulerEngine(async ({ id }) => {
    const { startRun, completeRun } = useScheduleStore.getState();
    const runId = startRun(id, "c");
    await new Promise<void>((end) => ends.push(end));
    completeRun(id, runId);
  });
  const task = () => useScheduleStore.getState().tasks.report;
  useScheduleStore
    .getState()
    .replaceTasks([
      taskWith({ nextRunAt: NOON + 10 * MINUTE }),
      taskWith({ id: "paused", status: "paused", nextRunAt: NOON }),
      taskWith({ id: "manual", schedule: { frequency: "manual" } }),
    ]);
  engine.start();
  await vi.advanceTimersByTimeAsync(10 * MINUTE - 1);
  expect(ends).toHaveLength(0);
  await vi.advanceTimersByTimeAsync(25 * MINUTE);
  void engine.runNow("report");
  expect(ends).toHaveLength(1);
  ends[0]?.();
  await vi.advanceTimersByTimeAsync(0);
  expect(task()?.nextRunAt).toBe(Date.now() + 10 * MINUTE);

  // Timers stand still while the clock goes on.
  vi.setSystemTime(NOON + 600 * MINUTE);
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect([ends.length, task()?.totalRuns]).toEqual([2, 2]);

  // As when the user goes on in another browser.
  realtimeClient.deliver(TAB_ENTERED, undefined);
  ends[1]?.();
  await vi.advanceTimersByTimeAsync(60 * MINUTE);
  expect([ends.length, task()?.runs[0]?.status]).toEqual([2, "completed"]);
});

test("of many tasks that are due at once some wait, and each runs once, also when their slots move on", async () => {
  const begun = new Map<string, () => void>();
  const engine = new SchedulerEngine(async ({ id }) => {
    useScheduleStore.getState().startRun(id, "c");
    await new Promise<void>((end) => begun.set(id, end));
  });
  const ids = ["a", "b", "c", "d", "e", "f"];
  const dueAt = (nextRunAt: number) =>
    useScheduleStore
      .getState()
      .replaceTasks(ids.map((id) => taskWith({ id, schedule: { frequency: "daily" }, nextRunAt })));
  dueAt(NOON);
  engine.start();
  expect([...begun.keys()]).toEqual(["a", "b", "c"]);
  // As when the user opens the page of tasks.
  dueAt(NOON + 1440 * MINUTE);
  useScheduleStore.getState().deleteTask("e");
  for (let ended = 0; ended < begun.size; ended++) {
    [...begun.values()][ended]?.();
    await vi.advanceTimersByTimeAsync(MINUTE);
  }
  expect([...begun.keys()]).toEqual(["a", "b", "c", "d", "f"]);
  expect(Object.values(useScheduleStore.getState().tasks).map(({ runs }) => runs.length)).toEqual([
    1, 1, 1, 1, 1,
  ]);
  engine.stop();
});

test("tasks that run for hours hold up the others for minutes", async () => {
  const begun: string[] = [];
  const engine = new SchedulerEngine(async ({ id }) => {
    useScheduleStore.getState().startRun(id, "c");
    begun.push(id);
    await new Promise(() => {});
  });
  const daily = { frequency: "daily" } as const;
  useScheduleStore
    .getState()
    .replaceTasks(["a", "b", "c", "d"].map((id) => taskWith({ id, schedule: daily, nextRunAt: NOON })));
  engine.start();
  await vi.advanceTimersByTimeAsync(5 * MINUTE);
  expect(begun).toEqual(["a", "b", "c"]);
  await vi.advanceTimersByTimeAsync(6 * MINUTE);
  expect(begun).toEqual(["a", "b", "c", "d"]);
  engine.stop();
});

test.each(["quits", "crashes"])("a task that waits as the program %s is left to the user", async (end) => {
  const kept = new Map<string, string>();
  const localStorage = {
    getItem: (name: string) => kept.get(name) ?? null,
    setItem: (name: string, text: string) => void kept.set(name, text),
    removeItem: (name: string) => void kept.delete(name),
  };
  vi.stubGlobal("window", { localStorage });
  onTestFinished(() => void vi.unstubAllGlobals());
  const begun: string[] = [];
  const quitting = Promise.withResolvers<void>();
  const tasks = ["a", "b", "c", "d"].map((id) =>
    taskWith({ id, schedule: { frequency: "daily" }, nextRunAt: NOON }),
  );
  useScheduleStore.getState().replaceTasks(tasks);
  const engine = new SchedulerEngine(async ({ id }) => {
    useScheduleStore.getState().startRun(id, "c");
    begun.push(id);
    await quitting.promise;
  });
  engine.start();
  onTestFinished(() => engine.stop());
  if (end === "quits") {
    void flushPage(true);
    quitting.resolve();
  }
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect([begun, readLeftWaiting()]).toEqual([["a", "b", "c"], ["d"]]);
});

test.each([
  // Nine has passed there while the computer slept.
  ["Asia/Shanghai", "2027-01-05T10:00+08:00", "2027-01-06T09:00+08:00", 1],
  ["America/New_York", "2027-01-05T08:30-05:00", "2027-01-05T09:00-05:00", 0],
])(
  "whoever wakes his computer in %s has his daily task by the clock there",
  async (zone, woken, next, runs) => {
    vi.stubEnv("TZ", "Europe/Berlin");
    onTestFinished(() => void vi.unstubAllEnvs());
    vi.setSystemTime("2027-01-04T20:00+01:00");
    const engine = new SchedulerEngine(async ({ id }) => void useScheduleStore.getState().startRun(id, "c"));
    const daily = taskWith({
      schedule: { frequency: "daily" },
      nextRunAt: Date.parse("2027-01-05T09:00+01:00"),
    });
    const over = taskWith({ id: "over", schedule: { frequency: "once", date: "2027-01-05" } });
    useScheduleStore.getState().replaceTasks([daily, over]);
    engine.start();
    vi.stubEnv("TZ", zone);
    vi.setSystemTime(woken);
    await vi.advanceTimersByTimeAsync(MINUTE);
    engine.stop();
    expect(useScheduleStore.getState().tasks.report).toMatchObject({
      nextRunAt: Date.parse(next),
      totalRuns: runs,
    });
    const { upsertTask } = useScheduleStore.getState();
    upsertTask(over);
    expect(useScheduleStore.getState().tasks.over?.nextRunAt).toBeUndefined();
  },
);

test.each<[string, Partial<ScheduledTask>, Partial<ScheduledTask>, Partial<ScheduledTask>]>([
  [
    "a slot that has passed gives way to the one that the page knows",
    { nextRunAt: NOON + 5 },
    { nextRunAt: NOON - 5 },
    { nextRunAt: NOON + 5 },
  ],
  [
    "a changed schedule counts anew",
    { nextRunAt: NOON + 5, schedule: { frequency: "daily" } },
    {},
    { nextRunAt: NOON + 10 * MINUTE },
  ],
  ["a paused task has no next run", { nextRunAt: NOON + 5 }, { status: "paused" }, { nextRunAt: undefined }],
  ["a text that was removed stays away", { description: "old" }, {}, { description: undefined }],
  [
    "of two states of a run the later one holds, and no count goes back",
    {
      runs: [run("b", 20), run("a", 10, { completedAt: 15, status: "completed" })],
      totalRuns: 7,
      lastRunAt: 20,
    },
    { runs: [run("a", 10, { completedAt: 12, status: "error" })], totalRuns: 3, lastRunAt: 10 },
    {
      runs: [run("b", 20), run("a", 10, { completedAt: 15, status: "completed" })],
      totalRuns: 7,
      lastRunAt: 20,
    },
  ],
])("the host's answer about a task: %s", (_, stored, incoming, expected) => {
  const merged = mergeTask(taskWith(stored), taskWith(incoming));
  expect({ ...merged, description: merged.description }).toMatchObject(expected);
});
