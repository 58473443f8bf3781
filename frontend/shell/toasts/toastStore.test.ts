import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useToastStore } from "./toastStore.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const titles = () => useToastStore.getState().toasts.map((toast) => toast.title);

test("toasts leave after their time, those with actions later, those without end never", () => {
  const { addToast, removeToast } = useToastStore.getState();
  addToast({ type: "info", title: "plain" });
  addToast({ type: "info", title: "actions", actions: [] });
  addToast({ type: "info", title: "own", duration: 20_000 });
  addToast({ type: "info", title: "lasting", duration: 0 });
  vi.advanceTimersByTime(2999);
  expect(titles()).toEqual(["plain", "actions", "own", "lasting"]);
  vi.advanceTimersByTime(1);
  expect(titles()).toEqual(["actions", "own", "lasting"]);
  vi.advanceTimersByTime(7000);
  expect(titles()).toEqual(["own", "lasting"]);
  for (const { id } of useToastStore.getState().toasts) removeToast(id);
  expect([titles(), vi.getTimerCount()]).toEqual([[], 0]);
});

test("the time of a toast stands still while the pointer rests on it", () => {
  const { addToast, holdToast, releaseToast } = useToastStore.getState();
  const id = addToast({ type: "error", title: "failure", duration: 8000 });
  vi.advanceTimersByTime(7000);
  holdToast(id);
  vi.advanceTimersByTime(60_000);
  releaseToast(id);
  vi.advanceTimersByTime(999);
  expect(titles()).toEqual(["failure"]);
  vi.advanceTimersByTime(1);
  expect(titles()).toEqual([]);
});
