import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CalculationWatch } from "./CalculationWatch.ts";
import type { Editor } from "./univer.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Hear = (command: { id: string; params: object }, options?: object) => void;

const edit = { id: "sheet.mutation.set-range-values", params: { cellValue: { 0: { 1: { v: 7 } } } } };
const style = { id: edit.id, params: { cellValue: { 0: { 1: { s: { bl: 1 } } } } } };
const start = { id: "formula.mutation.set-formula-calculation-start", params: {} };
const notification = "formula.mutation.set-formula-calculation-notification";
const progress = { id: notification, params: { stageInfo: {} } };
const end = { id: notification, params: { functionsExecutedState: 3 } };

/** What the wait for the results has come to, after everything that the editor tells. */
async function outcome(steps: ({ id: string; params: object } | number)[]): Promise<boolean | undefined> {
  let hear: Hear = () => {};
  const api = {
    onCommandExecuted(listener: Hear) {
      hear = listener;
      return { dispose() {} };
    },
  };
  const watch = new CalculationWatch(api as unknown as Editor["api"]);
  hear(steps.shift() as typeof edit);
  let result: boolean | undefined;
  void watch.end().then((isThere) => {
    result = isThere;
  });
  for (const step of steps) {
    if (typeof step === "number") await vi.advanceTimersByTimeAsync(step);
    else hear(step);
  }
  return result;
}

test("results are waited for, however late they are begun, but not for ever", async () => {
  expect(await outcome([style, 200])).toBe(true);
  expect(await outcome([edit, 5000, start, progress, 5000])).toBeUndefined();
  expect(await outcome([edit, 5000, start, progress, 5000, end, 200])).toBe(true);
  // The first calculation began before the edit.
  expect(await outcome([start, edit, start, end, 5000])).toBeUndefined();
  expect(await outcome([start, edit, start, end, 5000, end, 200])).toBe(true);
  expect(await outcome([edit, start, 20_000])).toBe(false);
});
