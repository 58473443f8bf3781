import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ConversationRemovals } from "./ConversationRemovals.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test("a delete is repeated, also by the next page, until the host confirms it", async () => {
  const values = new Map<string, string>();
  const storage = {
    getItem: (name: string) => values.get(name) ?? null,
    setItem: (name: string, value: string) => void values.set(name, value),
    removeItem: (name: string) => void values.delete(name),
  };
  const stored = new Set(["a", "b"]);
  let failing = ["a", "b"];
  const remove = async ({ conversationId }: { conversationId: string }) => {
    if (failing.includes(conversationId)) throw new Error("busy");
    stored.delete(conversationId);
  };

  const removals = new ConversationRemovals(storage, remove);
  removals.add({ conversationId: "a", workspacePath: null });
  removals.add({ conversationId: "b", workspacePath: "/b" });
  await vi.advanceTimersByTimeAsync(100);
  failing = ["a"];
  await vi.advanceTimersByTimeAsync(5_000);
  expect([...stored]).toEqual(["a"]);

  failing = [];
  const next = new ConversationRemovals(storage, remove);
  expect([next.has("a"), next.has("b")]).toEqual([true, false]);
  next.resume();
  await vi.advanceTimersByTimeAsync(100);
  expect(stored.size).toBe(0);
  expect(values.size).toBe(0);
});
