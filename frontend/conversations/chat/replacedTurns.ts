import type { ChatMessage } from "../../../shared/conversation.ts";
import type { TodoSnapshot } from "../../../shared/todos.ts";
import { upsertMessage } from "../storage/conversationStorage.ts";
import { useTodoProjectionStore } from "../todos/todoProjectionStore.ts";

interface ReplacedTurns {
  messages: ChatMessage[];
  todos: TodoSnapshot | undefined;
  /** The `loopId` of the new turn that is shown in place of `messages`. */
  newLoopId: string | undefined;
}

/**
 * Turns that a new one has replaced on the screen, by conversation id. They stay stored until the new turn has said or
 * done something, and nothing of the new turn is stored before: if the model refuses, the old answer must not be lost.
 */
export const replacedTurns = new Map<string, ReplacedTurns>();

export function holdReplaced(
  conversationId: string,
  messages: ChatMessage[],
  newLoopId: string | undefined,
): void {
  const todos = useTodoProjectionStore.getState().snapshots[conversationId];
  replacedTurns.set(conversationId, { messages, todos, newLoopId });
}

/** Stores a message of the conversation, unless it belongs to a turn that may still be taken back. */
export function storeMessage(conversationId: string, message: ChatMessage): void {
  const replaced = replacedTurns.get(conversationId);
  if (!replaced || replaced.newLoopId !== message.loopId) upsertMessage(conversationId, message);
}
