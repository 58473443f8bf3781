/*
 * Calls go to the host first, and the projection store changes only after the host has answered,
 * so a failed call leaves the views as they were. `stopProgress` is the exception: it puts the
 * halted list into the store, then sends it through `replace`, whose answer overwrites it.
 */
import { readTodos, removeTodos, replaceTodos } from "../../../shared/api/todos.ts";
import type { TodoInput, TodoItem, TodoSnapshot } from "../../../shared/todos.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { useTodoProjectionStore } from "./todoProjectionStore.ts";

/** Reads and writes todo lists on the host, and puts them into `useTodoProjectionStore` for the views. */
class ConversationTodoClient {
  async get(conversationId: string): Promise<TodoSnapshot | null> {
    const snapshot = await callRoute(readTodos, { conversationId });
    const projection = useTodoProjectionStore.getState();
    if (snapshot) projection.setSnapshot(snapshot);
    else projection.clearSnapshot(conversationId);
    return snapshot;
  }

  async replace(input: {
    conversationId: string;
    explanation?: string;
    todos: TodoInput[];
  }): Promise<TodoSnapshot> {
    const snapshot = await callRoute(replaceTodos, input);
    useTodoProjectionStore.getState().setSnapshot(snapshot);
    return snapshot;
  }

  async remove(conversationId: string): Promise<void> {
    await callRoute(removeTodos, { conversationId });
    useTodoProjectionStore.getState().clearSnapshot(conversationId);
  }

  /**
   * Sets items in progress back to pending, since the run has ended. The page shows this at once, even if the host
   * cannot store it.
   */
  async stopProgress(conversationId: string): Promise<TodoSnapshot | null> {
    const { snapshots, setSnapshot } = useTodoProjectionStore.getState();
    const snapshot = snapshots[conversationId];
    // Without a known list or an item in progress nothing is sent, and the caller gets the list as
    // it is, or null.
    if (!snapshot?.items.some(({ status }) => status === "in_progress")) return snapshot ?? null;
    const now = Date.now();
    // The list has pending items again, so it must not keep a completion time.
    const { completedAt: _, ...rest } = snapshot;
    const stopped = { ...rest, updatedAt: now, items: snapshot.items.map((item) => halted(item, now)) };
    setSnapshot(stopped);
    // The host gets only content and status of each item. If the call fails, the caller gets the
    // local list, which the store already holds.
    return this.replace({
      conversationId,
      explanation: stopped.explanation,
      todos: stopped.items.map(({ content, status }) => ({ content, status })),
    }).catch(() => stopped);
  }
}

function halted(item: TodoItem, now: number): TodoItem {
  if (item.status !== "in_progress") return item;
  const { activeForm: _, ...rest } = item;
  return { ...rest, status: "pending", updatedAt: now };
}

export const conversationTodoClient = new ConversationTodoClient();
