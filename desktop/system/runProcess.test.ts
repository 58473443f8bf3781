import { expect, test } from "vitest";
import { runProcess } from "./runProcess.ts";

test.skipIf(process.platform === "win32").each([
  ["echo out; echo ' why ' >&2; exit 1", 60_000, /^why$/],
  ["echo out; exit 1", 60_000, /^out$/],
  ["exit 3", 60_000, /^sh exited with code 3$/],
  // Its child holds the pipes for as long as anybody reads them.
  ["while echo more; do sleep 1; done &", 200, /^Process timed out: sh -c while/],
])("a failed process says why: %s", async (script, timeoutMs, message) => {
  await expect(runProcess("/bin/sh", ["-c", script], { timeoutMs })).rejects.toThrow(message);
});
