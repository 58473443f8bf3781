/*
 * Checks that a frozen process barely uses up the limit, while endless work still fails.
 */
import { setTimeout as delay, setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { withinLimit } from "./withinLimit.ts";

test("a machine that stands still takes nobody the time to answer", async () => {
  // The 20 ms start only after the loop below, when a single 500 ms timer would already be
  // overdue.
  const answer = setImmediate().then(() => delay(20, "here"));
  const waiting = withinLimit(answer, 500, "Too late");
  for (const start = performance.now(); performance.now() - start < 600; );
  expect(await waiting).toBe("here");
  await expect(withinLimit(new Promise(() => {}), 10, "Too late")).rejects.toThrow("Too late");
});
