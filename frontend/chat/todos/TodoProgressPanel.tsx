import { useEffect } from "react";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { conversationTodoClient } from "../../conversations/todos/ConversationTodoClient.ts";
import { useTodoProjectionStore } from "../../conversations/todos/todoProjectionStore.ts";
import { TodoProgressPanelView } from "./TodoProgressPanelView.tsx";

/** The agent's todo list of a conversation; nothing while there is none. */
export function TodoProgressPanel({ conversationId }: { conversationId?: string | null }) {
  const snapshot = useTodoProjectionStore(({ snapshots }) =>
    conversationId ? snapshots[conversationId] : undefined,
  );
  useEffect(() => {
    // Read the stored list once; a run reports later changes by itself. If it cannot be read, the list that the page
    // knows stays.
    if (conversationId) readTodos(conversationId).catch(() => {});
  }, [conversationId]);
  return snapshot ? <TodoProgressPanelView key={snapshot.conversationId} snapshot={snapshot} /> : null;
}

async function readTodos(conversationId: string): Promise<void> {
  await conversationTodoClient.get(conversationId);
  const { status } = useChatStore.getState().conversations[conversationId] ?? {};
  // After a crash, an item can still be marked as in progress although no run works on it.
  if (status !== "running") await conversationTodoClient.stopProgress(conversationId);
}
