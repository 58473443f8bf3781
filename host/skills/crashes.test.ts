/*
 * Runs a skill edit in a child process that is killed at its first write or rename, then in a new
 * one killed at the second, and so on until one finishes. After each kill the parent reads the
 * folder that the child left: the skill must be whole, and a changed one must have its old text in
 * the history.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { getHistoryDir } from "../../shared/skills/skillFolders.ts";
import { SkillFileService } from "./SkillFileService.ts";

const OLD = "---\nname: quote\n---\nOld prices";
const NEW = OLD.replace("Old", "New");
/**
 * The child's script is text given to Node with `-e`, so its imports need absolute addresses. The
 * quotes make each one a string literal.
 */
const url = (path: string) => JSON.stringify(import.meta.resolve(path));

/** Kills its own process at the n-th point: with half of some bytes written, or just after a rename. */
const scriptOf = (edit: string) => `
  import fs from "node:fs/promises";
  import { syncBuiltinESMExports } from "node:module";
  import { editTool } from ${url("../../runtime/tools/editTool.ts")};
  import { SkillFileService } from ${url("./SkillFileService.ts")};
  import { SkillTurnHistory } from ${url("./SkillTurnHistory.ts")};
  const [home, file, fatalPoint] = process.argv.slice(1);
  let points = 0;
  const isFatal = () => ++points === Number(fatalPoint);
  const die = () => process.kill(process.pid, "SIGKILL");
  const handle = await fs.open(file);
  await handle.close();
  for (const [owner, place] of [[fs, 1], [Object.getPrototypeOf(handle), 0]]) {
    const { writeFile } = owner;
    owner.writeFile = async function (...args) {
      if (!isFatal()) return writeFile.apply(this, args);
      await writeFile.apply(this, args.with(place, args[place].slice(0, args[place].length / 2)));
      die();
    };
  }
  const { rename } = fs;
  fs.rename = (...args) => rename(...args).then(() => isFatal() && die());
  syncBuiltinESMExports();
  const history = new SkillTurnHistory(home);
  ${edit};
  process.exit(42);`;

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tavo-skill-crash-"));
});
afterEach(() => rmSync(home, { recursive: true, maxRetries: 5 }));

test.each([
  ["skill_manage", `await new SkillFileService(home, history).edit("quote", ${JSON.stringify(NEW)})`],
  [
    "edit",
    `await history.keep(home + "/quote", file, "patch");
     await editTool(home, () => []).execute("call", { path: file, old_text: "Old", new_text: "New" })`,
  ],
])("a kill at any point of %s leaves the old file, or the new one with its backup", async (_, edit) => {
  const left = new Set<string>();
  for (let point = 1; ; point++) {
    // Each point gets a folder of its own, because the killed edit before it may have left changes
    // or unfinished files.
    const folder = join(home, String(point));
    const file = await new SkillFileService(folder).create("quote", OLD);
    const args = ["--input-type=module", "-e", scriptOf(edit), folder, file, String(point)];
    const [code] = await once(spawn(process.execPath, args, { stdio: "inherit" }), "exit");
    // A killed child has null as its exit code. 42 means that the edit finished with fewer than
    // `point` points, so there is nothing left to interrupt.
    if (code === 42) break;
    const text = readFileSync(file, "utf8");
    expect([OLD, NEW]).toContain(text);
    expect(point, "the edit never came to its end").toBeLessThan(20);
    left.add(text);
    if (text === OLD) continue;
    const index = readFileSync(join(getHistoryDir(folder, join(folder, "quote")), "index.jsonl"), "utf8");
    expect(readFileSync(JSON.parse(index).files[0].snapshotPath, "utf8")).toBe(OLD);
  }
  // A set keeps the order of first insertion. So this also checks that the first kill left the old
  // text, and that a later one came after the new text was in place.
  expect([...left]).toEqual([OLD, NEW]);
});
