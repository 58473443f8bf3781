import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { resolveProjectName } from "../../../runtime/extensions/memory/projectName.ts";
import { rightsOf } from "../../../shared/runRights.ts";
import { createMemoryServices } from "./createMemoryServices.ts";

const USER = "agent/.memory-engine/USER.md";
const GLOBAL = "agent/.memory-engine/MEMORY.md";
const LESSONS = "agent/.memory-engine/failures.md";
const REPORT = "agent/.memory-engine/legacy-upgrade-report.json";
const CONFIGURATION = "agent/memory-engine.json";
const OLD = "<!-- created=2025-01-01, last=2025-02-01 -->";
const NEW = "<!-- created=2026-05-04, last=2026-05-04 -->";

let root: string;
let memory: ReturnType<typeof createMemoryServices>;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2026-05-04T23:30:00Z") });
  root = mkdtempSync(join(tmpdir(), "tavo-memory-"));
  memory = createMemoryServices({ agentDirectory: join(root, "agent") } as never);
});
afterEach(async () => {
  await memory.stop();
  vi.useRealTimers();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

const read = (name: string) => readFileSync(join(root, name), "utf8");
const prepare = () => memory.prepareRun({ request: {}, rights: rightsOf() } as never);

function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), text);
  }
}

test("a saved document dates only what has changed, and keeps further pairs and other comments", async () => {
  const first = "甲 <!-- note --> <!-- created=2025-01-01, last=2025-02-01, source=review, n=2 -->";
  write({ [USER]: `\ufeff${first}\r\n§\r\n乙 ${OLD}\r\n§\r\n§\r\n${OLD}\r\n` });
  const { entries } = await memory.browser.readDocument("user");
  expect(entries.map(({ content }) => content)).toEqual(["甲 <!-- note -->", "乙"]);
  const edited = entries.map((entry) => ({
    ...entry,
    content: entry.content.replace("乙", "丙\r\n§\r\n丁"),
  }));
  const saved = await memory.browser.writeDocument("user", undefined, [
    ...edited,
    { content: " " },
    { content: "戊" },
  ]);
  expect(read(USER)).toBe(
    `${first}\n§\n丙\n §\n丁 <!-- created=2025-01-01, last=2026-05-04 -->\n§\n戊 ${NEW}\n`,
  );
  expect(await memory.browser.readDocument("user")).toEqual(saved);
});

test("the listing skips empty files, and only listed names can be shown", async () => {
  write({ [USER]: "", [GLOBAL]: `甲 ${OLD}\n§\n乙\n`, [REPORT]: "{}" });
  const { browser } = memory;
  expect(await browser.list("0", "500")).toMatchObject({
    page: 1,
    pageSize: 50,
    list: [{ filename: "MEMORY.md", updatedAt: expect.stringMatching(/^\d{4}\/\d\d\/\d\d \d\d:\d\d$/) }, {}],
  });
  expect(await browser.read("MEMORY.md")).toBe(`## 记忆 1\n\n甲 ${OLD}\n\n---\n\n## 记忆 2\n\n乙`);
  expect(await browser.read("USER.md")).toBe("暂时没有可显示的用户长期记忆。");
  expect(await browser.read("legacy-upgrade-report.json")).toContain("暂时无法读取");
  await expect(browser.read("../memory-engine.json")).rejects.toThrow("无效的记忆文件名");
});

test("lessons are listed newest first, and one that has moved is not deleted", async () => {
  const dated = OLD.replace(" -->", ", source=review -->");
  const pieces = [
    `[correction] 甲 ${dated}`,
    `abc ${OLD}`,
    `[insight] ${dated}`,
    `[odd] 乙 <!-- x --> 丙 ${dated}`,
  ];
  write({ [LESSONS]: `${pieces.join("\n§\n")}\n`, [CONFIGURATION]: '{"reviewEnabled":false}' });
  const { list, status } = await memory.learning.list();
  expect(status).toEqual({ reviewEnabled: false, nudgeInterval: 8, correctionDetection: true });
  expect(list).toMatchObject([
    { category: "other", content: "乙 <!-- x --> 丙" },
    { category: "correction", content: "甲", createdAt: "2025-01-01", updatedAt: "2025-02-01" },
    { category: "other", content: "abc", id: "1-unknown-375fut" },
  ]);
  await memory.learning.remove("1-unknown-375fut");
  await expect(memory.learning.remove(list[0]?.id ?? "")).rejects.toThrow("学习记录已变更，请刷新后重试");
  expect(read(LESSONS)).toBe(`${pieces.toSpliced(1, 1).join("\n§\n")}\n`);
});

test("the preparation moves old storage, sets its own keys back and keeps the others", async () => {
  write({
    "agent/memory-settings.json": '{"memoryCharLimit":900,"nudgeInterval":5}',
    "agent/memory-data/USER.md": "甲",
  });
  await prepare();
  expect(Object.entries(JSON.parse(read(CONFIGURATION))).slice(0, 3)).toEqual([
    ["memoryCharLimit", 900],
    ["nudgeInterval", 8],
    ["memoryMode", "legacy-inject"],
  ]);
  expect(read(USER)).toBe("甲");
  const { ino } = statSync(join(root, CONFIGURATION));
  write({ "agent/memory-settings.json": "{}" });
  await prepare();
  expect(statSync(join(root, CONFIGURATION)).ino).toBe(ino);
  expect(existsSync(join(root, GLOBAL))).toBe(false);
});

test("old files are sorted, and an imported entry follows its file", async () => {
  const lesson = (body: string) =>
    `\ufeff---\r\ntype: feedback\r\nsource: agent_explicit\r\n---\r\n${body}\r\n`;
  const managed = (name: string, body: string) => `历史工作经验（来源：${name}）\n${body}`;
  write({
    "memory/2025-01-01.md": lesson("日记"),
    "memory/MEMORY.md": lesson("目录"),
    "memory/a.MD": lesson("不变"),
    "memory/b.md": lesson("新的"),
    "memory/c.md": lesson("当前项目用 A4"),
    "memory/d.md": "---\ntype: [\n---\n坏的",
    "memory/e.md": lesson("已有"),
    [GLOBAL]: [
      managed("a.MD", "不变"),
      managed("b.md", "旧的"),
      managed("c.md", "过时"),
      managed("gone.md", "留下"),
      "历史工作经验（来源：e.md） 已有",
    ]
      .map((entry) => `${entry} ${OLD}\n`)
      .join("§\n"),
  });
  await prepare();
  expect(read(GLOBAL).trim().split("\n§\n")).toEqual([
    `${managed("gone.md", "留下")} ${OLD}`,
    `历史工作经验（来源：e.md） 已有 ${OLD}`,
    `${managed("a.MD", "不变")} ${OLD}`,
    `${managed("b.md", "新的")} ${NEW}`,
  ]);
  expect(JSON.parse(read(REPORT))).toMatchObject({
    imported: [{ filename: "a.MD" }, { filename: "b.md" }],
    review: [
      { filename: "c.md", reason: "依赖历史环境或一次性任务，需确认仍然适用" },
      { filename: "d.md", reason: "包含用户资料，需避免覆盖当前档案" },
    ],
    skipped: [{ filename: "2025-01-01.md" }, { filename: "e.md", reason: "已存在相同内容，无需重复迁入" }],
  });
});

test.each<[string, Record<string, string>, string]>([
  ["a subfolder with a memory of its own", { "app/.git/HEAD": "", "projects/web/MEMORY.md": "" }, "web"],
  ["a submodule", { "app/.git/modules/web/HEAD": "", "app/web/.git": "gitdir: ../.git/modules/web" }, "web"],
  ["a worktree without commondir", { "app/web/.git": "gitdir: ../../main/.git/worktrees/web\r\n" }, "main"],
  ["a folder of a home that is a repository", { ".git/HEAD": "" }, "web"],
])("the project of %s", (_, files, name) => {
  write(files);
  expect(resolveProjectName(join(root, "projects"), join(root, "app", "web"), root)).toMatch(
    new RegExp(`^${name}-[a-z\\d]+$`),
  );
});

test("a conversation's own folder has no memory, but keeps the one that an earlier version has given it", () => {
  write({ "projects/2026-12-26-10-11-12/MEMORY.md": "德国 8.60" });
  const nameOf = (folder: string) =>
    resolveProjectName(join(root, "projects"), join(root, ".tavo", "workspace", folder), root);
  expect(read(`projects/${nameOf("2026-12-26-10-11-12")}/MEMORY.md`)).toBe("德国 8.60");
  expect(nameOf("2026-12-27-10-11-12")).toBeUndefined();
});

test("two customers' folders of one name have a memory each; the one that they had goes to the first opened", () => {
  write({ "projects/报价/MEMORY.md": "德国 8.60" });
  const [germany, france, again] = ["德国", "法国", "德国"].map((customer) =>
    resolveProjectName(join(root, "projects"), join(root, customer, "报价"), root),
  );
  expect(read(`projects/${germany}/MEMORY.md`)).toBe("德国 8.60");
  expect(france).not.toBe(germany);
  expect(again).toBe(germany);
});
