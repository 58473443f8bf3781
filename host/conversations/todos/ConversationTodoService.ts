import type { TodoSnapshot } from "../../../shared/todos.ts";
import type { Untrusted } from "../../api/handle.ts";
import type { ConversationTodoRepository } from "./ConversationTodoRepository.ts";
import {
  contentKey,
  isComplete,
  newTodoId,
  normalizeText,
  startsNewTask,
  type TodoListInput,
  type TodoRules,
  validate,
} from "./TodoSnapshotPolicy.ts";

const marks = { pending: "[ ]", in_progress: "[>]", completed: "[x]" };

/** Each conversation's todo list: the steps that the agent works through. */
export class ConversationTodoService {
  readonly #repository: ConversationTodoRepository;

  constructor(repository: ConversationTodoRepository) {
    this.#repository = repository;
  }

  get(conversationId: string): Promise<TodoSnapshot | null> {
    return this.#repository.get(conversationId);
  }

  remove(conversationId: string): Promise<void> {
    return this.#repository.remove(conversationId);
  }

  replace(input: Untrusted<TodoListInput>, rules?: TodoRules): Promise<TodoSnapshot> {
    return this.#repository.replace(normalizeText(input.conversationId), (previous) =>
      nextSnapshot(input, previous, rules),
    );
  }

  /** The list as text for the end of the agent's input; an empty text if there is no list. */
  formatForPrompt(snapshot: TodoSnapshot | null): string {
    return snapshot ? `<current-todos>\n${this.render(snapshot)}\n</current-todos>` : "";
  }

  render({ items, explanation }: TodoSnapshot): string {
    const completed = items.filter(({ status }) => status === "completed").length;
    return [
      `任务进度（${completed}/${items.length} 已完成）`,
      ...items.map((item) => {
        const activeForm = item.status === "in_progress" && item.activeForm ? ` ← ${item.activeForm}` : "";
        return `${marks[item.status]} ${item.content}${activeForm}`;
      }),
      ...(explanation ? [`最近更新：${explanation}`] : []),
    ].join("\n");
  }
}

function nextSnapshot(
  input: Untrusted<TodoListInput>,
  previous: TodoSnapshot | null,
  rules?: TodoRules,
): TodoSnapshot {
  const { conversationId, items, explanation } = validate(input, previous, rules);
  const now = Date.now();
  /** The previous list, if the new one continues it: its items then keep their ids and times. */
  const current = startsNewTask(previous, items) ? null : previous;
  const known = new Map(current?.items.map((item) => [contentKey(item), item]));
  return {
    conversationId,
    revision: (previous?.revision ?? 0) + 1,
    items: items.map((item) => {
      const { id = newTodoId(), createdAt = now } = known.get(contentKey(item)) ?? {};
      // If the list has two equal items, only the first one takes over the known id.
      known.delete(contentKey(item));
      return { id, ...item, createdAt, updatedAt: now };
    }),
    ...(explanation !== undefined && { explanation }),
    createdAt: current?.createdAt ?? now,
    updatedAt: now,
    ...(isComplete(items) && { completedAt: current?.completedAt ?? now }),
  };
}
