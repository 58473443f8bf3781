import type { TodoSnapshot } from "../../../shared/todos.ts";
import { isComplete } from "./TodoSnapshotPolicy.ts";

const REMINDER = "<reminder>请先刷新当前 Todo 进度，再继续执行。</reminder>";

/** Reminds the agent to update its todo list when it has made several tool calls without doing so. */
export class TodoRefreshReminderPolicy {
  readonly #threshold: number;
  readonly #callsSinceUpdate = new Map<string, number>();

  constructor(threshold = 3) {
    this.#threshold = threshold;
  }

  /**
   * To be called after each tool call. Returns what to add to the tool's result: the reminder to update the todo list,
   * or an empty text.
   */
  noteToolCompletion(conversationId: string, snapshot: TodoSnapshot | null, isTodoUpdate: boolean): string {
    if (isTodoUpdate || !snapshot || snapshot.items.length === 0 || isComplete(snapshot.items)) {
      this.clear(conversationId);
      return "";
    }
    const calls = (this.#callsSinceUpdate.get(conversationId) ?? 0) + 1;
    const isDue = calls >= this.#threshold;
    this.#callsSinceUpdate.set(conversationId, isDue ? 0 : calls);
    return isDue ? REMINDER : "";
  }

  clear(conversationId: string): void {
    this.#callsSinceUpdate.delete(conversationId);
  }
}
