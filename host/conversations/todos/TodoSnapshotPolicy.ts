import { randomUUID } from "node:crypto";
import { recordOf } from "../../../shared/looseValues.ts";
import type { TodoInput, TodoItem, TodoSnapshot } from "../../../shared/todos.ts";
import type { Untrusted } from "../../api/handle.ts";

/** The new version of a todo list, as the page or the agent's tool sends it. */
export interface TodoListInput {
  conversationId: string;
  todos: TodoInput[];
  explanation?: string | undefined;
}

/** A checked todo item, still without its id and times. */
export type TodoItemContent =
  | { content: string; status: "in_progress"; activeForm: string }
  | { content: string; status: "pending" | "completed" };

interface ValidTodoList {
  conversationId: string;
  items: TodoItemContent[];
  explanation: string | undefined;
}

export interface TodoRules {
  /**
   * Refuse lists with equal items, or with more than one in progress. False for lists from the agent's own todo tool,
   * which has already accepted them.
   */
  strict?: boolean;
}

export function validate(
  input: Untrusted<TodoListInput>,
  previous: TodoSnapshot | null,
  { strict = true }: TodoRules = {},
): ValidTodoList {
  const conversationId = normalizeText(input.conversationId);
  if (conversationId === "") throw new Error("缺少会话 ID");
  if (!Array.isArray(input.todos) || input.todos.length === 0) throw new Error("至少需要一个待办事项");
  const items = input.todos.map(validItem);
  if (strict) refuseConflicts(items);
  if (previous && !startsNewTask(previous, items)) refuseReopened(items, previous);
  return { conversationId, items, explanation: normalizeText(input.explanation) || undefined };
}

/** If the previous list was complete and the new one has open items, the new one is for another task. */
export function startsNewTask(previous: TodoSnapshot | null, items: TodoItemContent[]): boolean {
  return previous !== null && isComplete(previous.items) && !isComplete(items);
}

export function isComplete(items: Pick<TodoItem, "status">[]): boolean {
  return items.length > 0 && items.every(({ status }) => status === "completed");
}

/** Two items with the same key count as the same step, so capitals make no difference. */
export function contentKey({ content }: Pick<TodoItem, "content">): string {
  return content.toLocaleLowerCase();
}

export function normalizeText(value: unknown): string {
  return typeof value === "string" ? value.trim().replace(/\s+/g, " ") : "";
}

export function activeFormOf(content: string): string {
  return `正在处理：${content}`;
}

export function newTodoId(): string {
  return `todo-${randomUUID()}`;
}

function validItem(item: unknown, index: number): TodoItemContent {
  const { content: text, status, active_form } = recordOf(item);
  const content = normalizeText(text);
  if (content === "") throw new Error(`第 ${index + 1} 项缺少内容`);
  if (status === "pending" || status === "completed") return { content, status };
  if (status !== "in_progress") throw new Error(`第 ${index + 1} 项状态无效`);
  return { content, status, activeForm: normalizeText(active_form) || activeFormOf(content) };
}

function refuseConflicts(items: TodoItemContent[]): void {
  const seen = new Set<string>();
  for (const item of items) {
    if (seen.has(contentKey(item))) throw new Error(`存在重复待办：${item.content}`);
    seen.add(contentKey(item));
  }
  if (items.filter(({ status }) => status === "in_progress").length > 1) {
    throw new Error("同一时间最多只能有一个进行中的待办");
  }
}

function refuseReopened(items: TodoItemContent[], previous: TodoSnapshot): void {
  const done = new Set(previous.items.filter(({ status }) => status === "completed").map(contentKey));
  const reopened = items.find((item) => item.status !== "completed" && done.has(contentKey(item)));
  if (reopened) throw new Error(`已完成的待办不能回退：${reopened.content}`);
}
