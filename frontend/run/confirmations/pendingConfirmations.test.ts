import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getPendingConfirm, pushConfirm, resolveConfirm, subscribe } from "./pendingConfirmations.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test("confirmations are asked in turn, and each is refused shortly before its own expiry", () => {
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
  vi.advanceTimersByTime(9_749);
  expect(decisions).toEqual([]);
  vi.advanceTimersByTime(1);
  resolveConfirm("first", true);
  resolveConfirm("first", false);
  push("late", 0);
  vi.advanceTimersByTime(0);
  resolveConfirm("third", false);
  vi.runAllTimers();
  stop();
  expect(decisions).toEqual(["second false", "first true", "late false", "third false"]);
  expect(asked).toEqual(["first", "first", "first", "first", "third", "third", "third", undefined]);
});
