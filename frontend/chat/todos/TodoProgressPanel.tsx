import { useEffect } from "react";
import { conversationTodoClient } from "../../conversations/todos/ConversationTodoClient.ts";
import { useTodoProjectionStore } from "../../conversations/todos/todoProjectionStore.ts";
import { TodoProgressPanelView } from "./TodoProgressPanelView.tsx";

/** The agent's todo list of a conversation; nothing while there is none. */
export function TodoProgressPanel({ conversationId }: { conversationId?: string | null }) {
  const snapshot = useTodoProjectionStore(({ snapshots }) =>
    conversationId ? snapshots[conversationId] : undefined,
  );
  useEffect(() => {
    // A run tells about its changes by itself. When the stored list cannot be read, what is known stays.
    if (conversationId) conversationTodoClient.get(conversationId).catch(() => {});
  }, [conversationId]);
  return snapshot ? <TodoProgressPanelView key={snapshot.conversationId} snapshot={snapshot} /> : null;
}
