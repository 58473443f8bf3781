/*
 * Runs the queue of confirmations on a fake clock, so that deadlines pass without waiting.
 * `decisions` records what each `resolve` was told, and `asked` which confirmation was at the
 * front at each notification.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  dismissMissedConfirm,
  getMissedConfirm,
  getPendingConfirm,
  pushConfirm,
  resolveConfirm,
  subscribe,
} from "./pendingConfirmations.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test("confirmations are asked in turn, and each one that nobody answers in time is refused and reported", () => {
  const decisions: string[] = [];
  const push = (confirmId: string, seconds: number) =>
    pushConfirm({
      confirmId,
      conversationId: confirmId,
      toolName: "bash",
      description: "",
      input: {},
      expiresAt: new Date(Date.now() + seconds * 1000).toISOString(),
      resolve: (allowed) => decisions.push(`${confirmId} ${allowed}`),
    });
  const asked: (string | undefined)[] = [];
  const stop = subscribe(() => asked.push(getPendingConfirm()?.confirmId));
  push("first", 120);
  push("second", 10);
  push("third", 120);
  vi.advanceTimersByTime(9_999);
  expect(decisions).toEqual([]);
  vi.advanceTimersByTime(1);
  resolveConfirm("first", true);
  // A second answer to the same question has no effect: neither list gets an entry for it.
  resolveConfirm("first", false);
  push("late", 0);
  // A deadline that has already come is handled by a timer, not within `pushConfirm`, so the clock
  // must run even for zero milliseconds.
  vi.advanceTimersByTime(0);
  resolveConfirm("third", false);
  vi.runAllTimers();
  stop();
  // "second" expires after 10 seconds although "first" is still the one shown. `splice(0)` also
  // empties the list for the part below.
  expect(decisions.splice(0)).toEqual(["second false", "first true", "late false", "third false"]);
  expect(asked).toEqual(["first", "first", "first", "first", "third", "third", "third", undefined]);

  push("asked before the computer slept", 120);
  // Moves the clock 130 seconds on without firing the timer for 120. The approval thus comes after
  // the deadline and has to count as a refusal.
  vi.setSystemTime(Date.now() + 130_000);
  resolveConfirm("asked before the computer slept", true);
  expect(decisions).toEqual(["asked before the computer slept false"]);
  // Missed confirmations appear oldest first, each after the one before is dismissed. "third" is
  // absent because the user refused it in time.
  for (const confirmId of ["second", "late", "asked before the computer slept"]) {
    expect(getMissedConfirm()).toMatchObject({ confirmId });
    dismissMissedConfirm(confirmId);
  }
  expect(getMissedConfirm()).toBeNull();
});
