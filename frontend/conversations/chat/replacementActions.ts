import type { ChatMessage } from "../../../shared/conversation.ts";
import type { TodoSnapshot } from "../../../shared/todos.ts";
import { deleteMessages, upsertMessage } from "../storage/conversationStorage.ts";
import { useTodoProjectionStore } from "../todos/todoProjectionStore.ts";
import { persistAddedMessage } from "./addedMessages.ts";
import { type ChatStateAccess, changeConversation } from "./chatState.ts";
import { conversationDeleted } from "./conversationActions.ts";
import { type ReplacedTurns, replacedTurns, turnsReplaced } from "./replacedTurns.ts";

conversationDeleted.on((conversationId) => replacedTurns.delete(conversationId));

/** How a turn that takes the place of others comes to stay, or goes. */
export function replacementActions({ getState, setState }: ChatStateAccess) {
  const take = (conversationId: string) => {
    const replaced = replacedTurns.get(conversationId);
    replacedTurns.delete(conversationId);
    return replaced;
  };

  const showMessages = (conversationId: string, messages: ChatMessage[]) =>
    setState(({ conversations, conversationIndex }) => {
      const entry = conversationIndex.get(conversationId);
      const growth = messages.length - (conversations[conversationId]?.messages.length ?? 0);
      return {
        conversations: changeConversation(conversations, conversationId, (current) => ({
          ...current,
          messages,
        })),
        conversationIndex: entry
          ? new Map(conversationIndex).set(conversationId, {
              ...entry,
              messageCount: entry.messageCount + growth,
            })
          : conversationIndex,
      };
    });
  const showTodos = (conversationId: string, todos: TodoSnapshot | undefined) => {
    const { setSnapshot, clearSnapshot } = useTodoProjectionStore.getState();
    if (todos) setSnapshot(todos);
    else clearSnapshot(conversationId);
  };

  /** Makes these the conversation's loaded messages, also where they are stored. */
  const restoreMessages = (conversationId: string, messages: ChatMessage[]) => {
    const shown = getState().conversations[conversationId]?.messages ?? [];
    const place = messages.findIndex(({ id }, position) => id !== shown[position]?.id);
    if (place < 0) return;
    const first = shown[place];
    showMessages(conversationId, messages);
    if (first) deleteMessages(conversationId, { fromId: first.id });
    for (const message of messages.slice(place)) upsertMessage(conversationId, message);
  };

  return {
    /** The running turn has said or done something: what it has replaced is gone. */
    keepNewTurn(conversationId: string): void {
      const replaced = take(conversationId);
      const [first] = replaced?.messages ?? [];
      if (!replaced || !first) return;
      deleteMessages(conversationId, { fromId: first.id });
      for (const message of getState().conversations[conversationId]?.messages ?? []) {
        if (message.loopId === replaced.newLoopId) persistAddedMessage(conversationId, message);
      }
      turnsReplaced.emit({ ...replaced, conversationId });
    },

    /** The running turn ends. When it has neither said nor done anything, what it has replaced is back. */
    takeBackNewTurn(conversationId: string): void {
      const replaced = take(conversationId);
      const conversation = getState().conversations[conversationId];
      if (!replaced || !conversation) return;
      const earlier = conversation.messages.filter(({ loopId }) => loopId !== replaced.newLoopId);
      // What the user has added to the turn meanwhile stands nowhere else.
      const [, ...added] = conversation.messages.filter(
        ({ loopId, role }) => loopId === replaced.newLoopId && role === "user",
      );
      const messages = [...earlier, ...replaced.messages, ...added];
      showMessages(conversationId, messages);
      for (const message of added) persistAddedMessage(conversationId, message);
      showTodos(conversationId, replaced.todos);
    },

    /** Brings the replaced turns back after all, in the place of the new one. */
    restoreReplaced(conversationId: string, { messages, todos, newLoopId }: ReplacedTurns): void {
      const shown = getState().conversations[conversationId]?.messages ?? [];
      const earlier = shown.filter(({ loopId }) => loopId !== newLoopId);
      restoreMessages(conversationId, [...earlier, ...messages]);
      showTodos(conversationId, todos);
    },

    restoreMessages,
  };
}
