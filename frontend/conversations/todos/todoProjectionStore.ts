import { create } from "zustand";
import type { TodoSnapshot } from "../../../shared/todos.ts";

interface TodoProjectionStore {
  /** The latest todo list of each conversation that the page knows of. */
  snapshots: Record<string, TodoSnapshot>;
  setSnapshot(snapshot: TodoSnapshot): void;
  clearSnapshot(conversationId: string): void;
}

export const useTodoProjectionStore = create<TodoProjectionStore>()((set, get) => ({
  snapshots: {},

  setSnapshot: (snapshot) =>
    set(({ snapshots }) => ({ snapshots: { ...snapshots, [snapshot.conversationId]: snapshot } })),

  clearSnapshot(conversationId) {
    // An unknown id leaves the state untouched, so no subscriber is called.
    const { [conversationId]: cleared, ...snapshots } = get().snapshots;
    if (cleared) set({ snapshots });
  },
}));
