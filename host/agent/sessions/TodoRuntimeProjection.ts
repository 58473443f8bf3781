import type { Message } from "../../../runtime/models/types.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import type { TodoInput } from "../../../shared/todos.ts";
import { normalizeText } from "../../conversations/todos/TodoSnapshotPolicy.ts";

export const TODO_TOOL = "todo";

/** Converts the tasks of the agent's todo tool into items of the conversation's todo list. */
class TodoRuntimeProjection {
  /** Returns undefined if a tool result has no task list. An empty list clears the conversation's list. */
  project(result: unknown): TodoInput[] | undefined {
    const { tasks } = Object(Object(result).details);
    if (!Array.isArray(tasks)) return undefined;
    const items = new Map<string, TodoInput>();
    let isBusy = false;
    for (const task of tasks.filter(isRecord)) {
      const content = normalizeText(task.subject);
      if (!content || task.status === "deleted") continue;
      const isCurrent: boolean = task.status === "in_progress" && !isBusy;
      isBusy ||= isCurrent;
      const status = isCurrent ? "in_progress" : task.status === "completed" ? "completed" : "pending";
      const activeForm = typeof task.activeForm === "string" ? task.activeForm.trim() : "";
      const item: TodoInput = { content, status, ...(activeForm && { active_form: activeForm }) };
      const key = content.toLowerCase();
      const known = items.get(key);
      // If two tasks have the same text, the open one counts.
      if (!known || (known.status === "completed" && status !== "completed")) items.set(key, item);
    }
    return [...items.values()];
  }

  latestFromMessages(messages: readonly Message[]): TodoInput[] | undefined {
    const latest = messages.findLast(
      (message) => message.role === "toolResult" && message.toolName === TODO_TOOL,
    );
    return latest && this.project(latest);
  }
}

export const todoRuntimeProjection = new TodoRuntimeProjection();
