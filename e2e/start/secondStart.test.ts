import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { freePort } from "../support/freePort.ts";
import { spawnHost } from "../support/TestHost.ts";

test("of two copies started at the same moment one runs, and the other touches nothing", async () => {
  const port = await freePort();
  const homes = [1, 2].map(() => mkdtempSync(join(tmpdir(), "tavo-second-")));
  const copies = homes.map((home) => {
    const copy = spawnHost(home, ["--window=none", `--api-port=${port}`]);
    let output = "";
    copy.stderr?.on("data", (text) => {
      output += text;
    });
    const listening = new Promise<"listening">((resolve) => copy.once("message", () => resolve("listening")));
    const ended = new Promise<number | null>((resolve) => copy.once("exit", resolve));
    return { home, copy, ended, outcome: Promise.race([listening, ended]), output: () => output };
  });
  try {
    const outcomes = await Promise.all(copies.map(({ outcome }) => outcome));
    expect(outcomes.toSorted()).toEqual([1, "listening"]);
    const refused = copies[outcomes.indexOf(1)];
    expect(refused?.output()).toContain("TavoAgent 已在运行");
    expect(readdirSync(refused?.home ?? "")).toEqual([]);
  } finally {
    for (const { copy } of copies) copy.kill();
    await Promise.all(copies.map(({ ended }) => ended));
    for (const home of homes) rmSync(home, { recursive: true, force: true });
  }
});
