import { setImmediate as turn } from "node:timers/promises";
import { beforeEach, expect, test } from "vitest";
import { LocalApiRequestScheduler, requestPriority } from "./LocalApiRequestScheduler.ts";

let scheduler: LocalApiRequestScheduler;
let started: string[];
let finish: Record<string, () => void>;

beforeEach(() => {
  scheduler = new LocalApiRequestScheduler();
  started = [];
  finish = {};
});

function call(priority: "critical" | "normal" | "background", name: string, fails = false): Promise<unknown> {
  const done = scheduler.schedule(priority, () => {
    started.push(name);
    return new Promise<void>((resolve, reject) => {
      finish[name] = fails ? () => reject(new Error(name)) : resolve;
    });
  });
  done.catch(() => {});
  return done;
}

test("the fourth place is kept for critical calls, and a failed call gives its place back", async () => {
  for (const name of ["a", "b", "c", "d"]) call("normal", name, true);
  expect(started).toEqual(["a", "b", "c"]);
  call("critical", "write");
  expect(started).toEqual(["a", "b", "c", "write"]);
  finish.a?.();
  await turn();
  // Three still run, the write among them.
  expect(started).not.toContain("d");
  finish.b?.();
  await turn();
  expect(started).toContain("d");
});

test("background calls wait until no normal call is queued", async () => {
  for (const name of ["a", "b", "c"]) call("normal", name);
  call("background", "later");
  call("normal", "d");
  finish.a?.();
  await turn();
  expect(started.at(-1)).toBe("d");
  finish.b?.();
  await turn();
  expect(started.at(-1)).toBe("later");
});

test.each([
  ["/fs/append-text-file", "critical"],
  ["/conversations/c1/events", "critical"],
  ["/conversations/c1/context", "critical"],
  ["/conversations/index", "critical"],
  ["/path/folders/home", "critical"],
  ["/conversations/c1/messages", "normal"],
  ["/fs/read-dir?path=%2Fconversations%2F", "normal"],
  ["/update/check", "background"],
  ["/diagnostic/logs", "background"],
])("%s is %s", (path, priority) => {
  expect(requestPriority(path)).toBe(priority);
});
