import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import type { TodoInput } from "../../../shared/todos.ts";
import { ConversationTodoRepository } from "./ConversationTodoRepository.ts";
import { ConversationTodoService } from "./ConversationTodoService.ts";
import { TodoRefreshReminderPolicy } from "./TodoRefreshReminderPolicy.ts";

let home: string;
let path: string;
let todos: ConversationTodoService;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "tavo-todos-"));
  path = join(home, "conversation-todos.json");
  todos = restart();
});
afterEach(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));

/**
 * A new repository has no memory of earlier reads, so whatever it returns comes from the files.
 */
function restart(): ConversationTodoService {
  return new ConversationTodoService(new ConversationTodoRepository(path, join(home, "task-plans.json")));
}

/** Steps written as "[x] done", "[>] in progress" and "[ ] open". */
const steps = (...lines: string[]): TodoInput[] =>
  lines.map((line) => ({
    status: line.startsWith("[x]") ? "completed" : line.startsWith("[>]") ? "in_progress" : "pending",
    content: line.slice(4),
  }));
const replace = (lines: string[], strict = true) =>
  todos.replace({ conversationId: "c", todos: steps(...lines) }, { strict });

test("a list keeps its steps' identity from version to version, until the next task begins", async () => {
  // The double space is collapsed to one, and the active form is derived from the content because
  // the input has none.
  const first = await replace(["[>] Write  offer", "[ ] Send it"]);
  expect(first).toMatchObject({
    revision: 1,
    items: [{ content: "Write offer", activeForm: "正在处理：Write offer" }, { status: "pending" }],
  });
  // Capitals make no difference to the key of a step, so both steps keep their ids.
  const done = await replace(["[x] WRITE OFFER", "[x] Send it"]);
  expect(done.items.map(({ id }) => id)).toEqual(first.items.map(({ id }) => id));
  expect(done).toMatchObject({ revision: 2, createdAt: first.createdAt, completedAt: expect.any(Number) });

  // The previous list was complete and this one has an open step, so it begins a new task: the
  // same text gets a new id, but the revision still counts on from 2 to 3.
  const next = await replace(["[ ] Write offer"]);
  expect(next.revision).toBe(3);
  expect(next.items[0]?.id).not.toBe(first.items[0]?.id);
  expect(next).not.toHaveProperty("completedAt");
  expect(await restart().get("c")).toEqual(next);
});

describe("a list that breaks a rule changes nothing", () => {
  test.each<[lines: string[], message: string, strictOnly: boolean]>([
    [[], "至少需要一个待办事项", false],
    [["[x] Done", "[ ] "], "第 2 项缺少内容", false],
    [["[ ] Done"], "已完成的待办不能回退：Done", false],
    [["[x] Done", "[ ] Send  it", "[ ] send it"], "存在重复待办：send it", true],
    [["[x] Done", "[>] A", "[>] B"], "同一时间最多只能有一个进行中的待办", true],
  ])("%j: %s", async (lines, message, strictOnly) => {
    // With one step still open, the next list continues this one. If both were completed,
    // reopening "Done" would begin a new task and be accepted.
    const before = await replace(["[x] Done", "[ ] Open"]);
    await expect(replace(lines)).rejects.toThrow(message);
    expect(await todos.get("c")).toEqual(before);
    if (!strictOnly) await expect(replace(lines, false)).rejects.toThrow(message);
    else {
      // Without the strict rules the list is accepted, and even two equal steps must get different
      // ids: three lines give three ids.
      const ids = (await replace(lines, false)).items.map(({ id }) => id);
      expect(new Set(ids).size).toBe(lines.length);
    }
  });
});

test("changes that come together all count; a damaged file counts as none, and is kept", async () => {
  // The calls start together on one file. If they did not run one after the other, a later write
  // could drop what an earlier one had stored.
  await Promise.all([
    replace(["[ ] A"]),
    replace(["[ ] B"]),
    todos.replace({ conversationId: "d", todos: steps("[ ] D") }),
  ]);
  expect(await todos.get("c")).toMatchObject({ revision: 2, items: [{ content: "B" }] });
  expect(await todos.get("d")).toMatchObject({ revision: 1 });
  // A lone brace is a JSON syntax error, which the repository reads as no lists.
  writeFileSync(path, "{");
  expect(await todos.get("c")).toBeNull();
  await replace(["[ ] C"]);
  // The second write finds a sound file again, so there must be just one damaged copy, with the
  // brace in it.
  await replace(["[ ] E"]);
  expect(await restart().get("c")).toMatchObject({ items: [{ content: "E" }] });
  const kept = readdirSync(home).filter((name) => name.includes(".damaged-"));
  expect(kept.map((name) => readFileSync(join(home, name), "utf8"))).toEqual(["{"]);
});

test("the task plans of an earlier version become lists, once", async () => {
  const plan = {
    updatedAt: 5,
    steps: [
      { id: "1", step: " Ask ", status: "completed" },
      { step: "Write", status: "in_progress" },
      { step: "Send", status: "unknown" },
    ],
  };
  writeFileSync(
    join(home, "task-plans.json"),
    JSON.stringify({ records: { c: plan, empty: { steps: [] } } }),
  );
  // The first call takes over the plans and writes the new file, which the second call then reads.
  // The plan without steps gives no list, and the step with an unknown status is missing from the
  // other.
  const [migrated, other] = await Promise.all([todos.get("c"), todos.get("empty")]);
  expect(other).toBeNull();
  expect(migrated).toMatchObject({
    revision: 1,
    createdAt: 5,
    items: [
      { id: "1", content: "Ask" },
      { content: "Write", activeForm: "正在处理：Write" },
    ],
  });
  await todos.remove("c");
  expect(await restart().get("c")).toBeNull();
});

test("the agent reads the list with its progress, and is reminded of it after every third other call", async () => {
  const open = await todos.replace({
    conversationId: "c",
    explanation: "New step",
    todos: [
      ...steps("[x] Ask", "[ ] Send"),
      { content: "Write", status: "in_progress", active_form: "Writing" },
    ],
  });
  // One of three steps is completed, hence 1/3. The active form follows the arrow only for the
  // step in progress.
  expect(todos.formatForPrompt(open).split("\n")).toEqual([
    "<current-todos>",
    "任务进度（1/3 已完成）",
    "[x] Ask",
    "[ ] Send",
    "[>] Write ← Writing",
    "最近更新：New step",
    "</current-todos>",
  ]);
  const reminders = new TodoRefreshReminderPolicy();
  const isReminded = (isUpdate = false) => reminders.noteToolCompletion("c", open, isUpdate) !== "";
  // The third call reaches the default threshold and sets the count back to 0, so calls four and
  // five count as 1 and 2.
  expect([isReminded(), isReminded(), isReminded(), isReminded(), isReminded()]).toEqual([
    false,
    false,
    true,
    false,
    false,
  ]);
  // The count stands at 2 here. The update clears it; otherwise the very next call would bring the
  // reminder.
  expect([isReminded(true), isReminded(), isReminded(), isReminded()]).toEqual([false, false, false, true]);
});
