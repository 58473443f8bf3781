/*
 * Tests creating, editing and removing skills on real files in a temporary home. Some tests go
 * through the manage tool, as the agent does, and one calls the service directly with a catalogue
 * of skills outside its own folder. Together they check the backups, the trash, the protection of
 * built-in skills, and that a refused call leaves nothing on disk.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { getHistoryDir } from "../../shared/skills/skillFolders.ts";
import { SkillFileService } from "./SkillFileService.ts";
import { SkillTurnHistory } from "./SkillTurnHistory.ts";
import { createSkillManageTool } from "./skillManageTool.ts";

const HEAD = "---\nname: quote\n---\n";
let home: string;
let manage: (input: Record<string, unknown>) => Promise<unknown>;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tavo-skills-"));
  const tool = createSkillManageTool(new SkillFileService(join(home, "skills"), new SkillTurnHistory(home)));
  // Turns a failure into its message, so that a test can compare refusals like ordinary results.
  manage = (input) => tool.execute(input, new AbortController().signal).catch((error) => error.message);
});
afterEach(() => rmSync(home, { recursive: true, maxRetries: 5 }));

test("a skill is created, edited with a backup, and moved to the trash", async () => {
  const file = join(home, "skills/quote/SKILL.md");
  // "First" has no frontmatter, so one is built from the description. Without it the content would
  // be refused.
  const first = "---\ndescription: 写报价单\n---\n\nFirst";
  await manage({ action: "create", name: " quote ", content: "First", description: "写报价单" });
  expect(readFileSync(file, "utf8")).toBe(first);
  expect(await manage({ action: "create", name: "quote", content: HEAD })).toContain("已经存在");

  for (const body of ["Second", "Third"])
    await manage({ action: "edit", name: "quote", content: HEAD + body });
  // Parsing the whole file as one JSON value works only while it has a single line. Two edits with
  // one history therefore share one entry, and its only snapshot is the text from before the first
  // edit.
  const entry = JSON.parse(readFileSync(join(getHistoryDir(home, join(file, "..")), "index.jsonl"), "utf8"));
  expect(entry.files.map(({ snapshotPath = "" }) => readFileSync(snapshotPath, "utf8"))).toEqual([first]);

  await manage({ action: "delete", name: "quote" });
  const [trashed = ""] = readdirSync(join(home, "skills/.trash"));
  expect(readFileSync(join(home, "skills/.trash", trashed, "SKILL.md"), "utf8")).toBe(`${HEAD}Third`);
  expect(existsSync(file)).toBe(false);
});

test("a skill of the user's is changed and removed where it lies, and its name is taken; the program's own stay", async () => {
  // The main files are named in lower case, so an edit has to write to the listed path instead of
  // assuming `SKILL.md`.
  const skills = ["mine/报价", "builtin/pdf"].map((folder) => {
    const skillDir = join(home, folder);
    mkdirSync(skillDir, { recursive: true });
    writeFileSync(join(skillDir, "skill.md"), HEAD);
    return { name: basename(folder), skillDir, filePath: join(skillDir, "skill.md") };
  });
  const files = new SkillFileService(join(home, "skills"), new SkillTurnHistory(home), {
    catalog: skills,
    builtinFolder: join(home, "builtin"),
  });
  // The service's own folder has no "pdf"; the name is taken because the catalogue lists it.
  await expect(files.create("pdf", HEAD)).rejects.toThrow("已经存在");
  await expect(files.edit("pdf", HEAD)).rejects.toThrow("内置技能");
  await expect(files.remove("pdf")).rejects.toThrow("内置技能");
  // Nobody is asked about a removal that fails.
  const { reach } = createSkillManageTool(files);
  const asked = ["pdf", "报价"].filter((name) => reach({ action: "delete", name }).asks);
  expect(asked).toEqual(["报价"]);
  expect(await files.edit("报价", `${HEAD}New`)).toBe(skills[0]?.filePath);
  // The trash lies beside the skill's folder, not in the folder where the service creates skills.
  expect(dirname(await files.remove("报价"))).toBe(join(home, "mine/.trash"));
  // The catalogue still lists the removed skill, but its file is gone, so it is passed over. The
  // name is then checked like that of a new skill, and only lower-case ASCII letters, digits and
  // hyphens are allowed.
  await expect(files.edit("报价", HEAD)).rejects.toThrow("名称不合法");
});

// The padded text has a valid head and is one character over the limit of 1,000,000, so only its
// length can be the reason.
test.each([
  ["create", "../up", HEAD, "名称不合法"],
  ["create", "quote", "No head", "frontmatter"],
  ["create", "quote", HEAD.padEnd(1_000_001), "1MB"],
  ["edit", "quote", HEAD, "不存在"],
  ["delete", "quote", "", "不存在"],
])("%s of %j is refused and writes nothing (%#)", async (action, name, content, refusal) => {
  expect(await manage({ action, name, content })).toContain(refusal);
  // An empty home means that neither the skills folder nor a backup was created before the
  // refusal.
  expect(readdirSync(home)).toEqual([]);
});
