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
    // A run tells about its changes by itself. When the stored list cannot be read, what is known stays.
    if (conversationId) readTodos(conversationId).catch(() => {});
  }, [conversationId]);
  return snapshot ? <TodoProgressPanelView key={snapshot.conversationId} snapshot={snapshot} /> : null;
}

async function readTodos(conversationId: string): Promise<void> {
  await conversationTodoClient.get(conversationId);
  const { status } = useChatStore.getState().conversations[conversationId] ?? {};
  // A crash leaves a step at work that nobody works at any more.
  if (status !== "running") await conversationTodoClient.stopProgress(conversationId);
}
