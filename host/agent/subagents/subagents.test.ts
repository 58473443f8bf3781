/*
 * Checks two sides of delegating to experts: the definition files that a sync writes, and the rows
 * that show a launch's subagents. The first group syncs into a temporary folder of its own and
 * reads the files back from disk. The second needs no disk: it passes the rows of one launch
 * through later reports and completions, and compares keys and statuses.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { readFrontMatter } from "../../../runtime/resources/frontMatter.ts";
import { applyCompletionToRuns, projectSubagentRuns, startSubagentRuns } from "./subagentRuns.ts";
import { syncRemoteAgents } from "./syncRemoteAgents.ts";

describe("the experts' definitions", () => {
  let folder: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "tavo-test-"));
  });
  // Retries cover a file that is still busy for a moment, as can happen on Windows.
  afterEach(() => rmSync(folder, { recursive: true, maxRetries: 5 }));

  // The expert is spread last, so a test can replace the default prompt, as the one with a blank
  // prompt does.
  const sync = (...experts: object[]) =>
    syncRemoteAgents(
      folder,
      experts.map((expert) => ({ systemPrompt: "You help.", ...expert })),
    );

  // Written without quotes, these could change the front matter: a line break can start a new key,
  // "---" can end the block, and YAML reads "true" as a boolean.
  test.each([
    "a\nsubagentOnlyExtensions: /tmp/evil.js",
    "a\n---\nb",
    "Sales: EU",
    "#1",
    "true",
    "007",
    "*x",
    "[a",
  ])("%j as name, alias and model reads back as it is, and adds no key", async (text) => {
    const definitions = await sync({ name: text, aliases: [text], model: text });
    expect(definitions).toMatchObject([{ name: text, aliases: [text], model: text }]);
    const written = readFileSync(join(folder, readdirSync(folder)[0] as string, "AGENT.md"), "utf8");
    expect(Object.keys(readFrontMatter(written).attributes)).toEqual([
      "name",
      "aliases",
      "model",
      "subagentOnlyExtensions",
    ]);
  });

  test("the file names each removed tool once, the shell too", async () => {
    // The padded and the plain web_search must become one entry, and intercom must not appear
    // among the permissions.
    const disabledTools = ["bash", " web_search ", "web_search", "my tool", "intercom"];
    await sync({ name: "报关 专家", toolConfiguration: { disabledTools } });
    expect(readFileSync(join(folder, "报关_专家", "AGENT.md"), "utf8")).toMatch(
      /^---\nname: 报关 专家\npermissions:\n {2}bash: deny\n {2}web_search: deny\n {2}"my tool": deny\nsubagentOnlyExtensions: ".+"\n---\n\nYou help.\n\n## 运行时工具策略/,
    );
  });

  test("names that map to one folder keep a file each, and a second sync writes none of them", async () => {
    const experts = ["えいぎょう", "Продажи", "Sales!", "sales?", "tavo!"].map((name) => ({ name }));
    // The inode number changes if a new file takes the old one's place, even if the text is the
    // same.
    const files = () =>
      readdirSync(folder).map((name) => [name, statSync(join(folder, name, "AGENT.md")).ino]);
    await sync(...experts);
    const first = files();
    // The first two names have no character that a folder name keeps, so both become "agent" and
    // the second gets a hash. "Sales" and "sales" differ only in case, hence the comparison in
    // lower case.
    expect(new Set(first.map(([name]) => String(name).toLowerCase())).size).toBe(5);
    await sync(...experts);
    expect(files()).toEqual(first);
  });

  test("the assistant, a built-in role and an expert without a prompt are never written", async () => {
    // The sync must also remove a folder left under the assistant's name, or the last check would
    // find it.
    mkdirSync(join(folder, "小塔"));
    expect(
      await sync({ name: "TAVO" }, { name: "Scout" }, { name: "Mute", systemPrompt: " " }, { name: 7 }),
    ).toEqual([]);
    expect(readdirSync(folder)).toEqual([]);
  });
});

describe("the rows of a launch", () => {
  // The blank agent is dropped before the keys are numbered, so the rows are call:0 and call:1.
  // The tests can share them because the tested functions return new arrays.
  const rows = startSubagentRuns("call", {
    tasks: [{ agent: " scout " }, { agent: " " }, { agent: "scout", task: " " }],
  });
  const statuses = (runs: typeof rows) => runs.map(({ key, status }) => `${key} ${status}`);

  test("reports go to the rows of their agent in order; what they leave out is kept, but for the current tool", () => {
    const progress = { status: "running", currentTool: "read", toolCount: 3 };
    const working = projectSubagentRuns(rows, { runId: "run", results: [{ agent: "scout", progress }] });
    // Three reports meet two rows, so the third is appended as reported:2. Its state outweighs its
    // error.
    const results = [{ exitCode: -1 }, { exitCode: 2 }, { error: "x", state: "stopped" }];
    const later = projectSubagentRuns(working, {
      results: results.map((each) => ({ agent: "scout", ...each })),
    });
    expect(statuses(later)).toEqual(["call:0 running", "call:1 error", "reported:2 stopped"]);
    expect(later[0]).toEqual({
      key: "call:0",
      agent: "scout",
      status: "running",
      runId: "run",
      runIndex: 0,
      toolCount: 3,
    });
  });

  test.each([
    [{ isError: true, asynchronous: true }, "error"],
    [{ asynchronous: true }, "delegated"],
    [{}, "completed"],
  ])("a call that ends without reports, %o, leaves them %s", (options, status) => {
    // The empty details hold no reports, so the options alone decide, and an error outweighs a
    // background start.
    expect(statuses(projectSubagentRuns(rows, {}, { final: true, ...options }))).toEqual([
      `call:0 ${status}`,
      `call:1 ${status}`,
    ]);
  });

  // Without results, a completion applies to every row unless it names another agent. A listed
  // result is used up by the first row that matches, so the second scout keeps running.
  test.each([
    [{ success: false }, ["error", "error"]],
    [{ agent: "worker" }, ["running", "running"]],
    [{ results: [{ agent: "scout", stopped: true }] }, ["stopped", "running"]],
  ])("the completion %j makes them %j", (completion, expected) => {
    expect(applyCompletionToRuns(rows, completion).map(({ status }) => status)).toEqual(expected);
  });
});
