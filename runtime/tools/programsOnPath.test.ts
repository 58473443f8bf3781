import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { programsOnPath } from "./programsOnPath.ts";

test("a program of Windows is looked for on the search path, and nowhere beside it", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tavo-path-"));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 5 }));
  const work = join(folder, "work");
  const tools = join(folder, "程序 tools");
  const old = join(folder, "old");
  for (const place of [work, tools, old]) {
    mkdirSync(place);
    for (const name of ["npx", "npx.cmd", "node.exe"]) writeFileSync(join(place, name), "");
  }
  const before = process.cwd();
  process.chdir(work);
  onTestFinished(() => process.chdir(before));

  const env = { Path: `.;;work;"${tools}";${join(folder, "gone")};${old}` };
  expect(await programsOnPath("npx", env)).toEqual([join(tools, "npx.cmd"), join(old, "npx.cmd")]);
  expect(await programsOnPath("node.exe", env)).toEqual([join(tools, "node.exe"), join(old, "node.exe")]);
  expect(await programsOnPath("node", { ...env, PATHEXT: ".CMD" })).toEqual([]);
});
