import type { ChatMessage, ChatToolCallContext } from "../../../shared/conversation.ts";
import type { MessageUsage, RunTerminationRecord } from "../../../shared/run.ts";
import { deleteMessages } from "../storage/conversationStorage.ts";
import { generatedTitleGate } from "../titles/generatedTitleGate.ts";
import { persistAddedMessage, placeholderTitle, withAddedMessages } from "./addedMessages.ts";
import { type ChatStateAccess, changeConversation, changeMessage, messagesBefore } from "./chatState.ts";
import { messageEditor } from "./messageEditor.ts";

export function messageActions(access: ChatStateAccess) {
  const { getState, setState } = access;
  const { edit, editAnswer, save } = messageEditor(access);

  const add = (conversationId: string, message: ChatMessage, afterMessageId?: string) => {
    const entry = getState().conversationIndex.get(conversationId);
    if (!entry) return;
    if (placeholderTitle(entry.title, message)) generatedTitleGate.markPending(conversationId);
    setState((state) => withAddedMessages(state, conversationId, [message], afterMessageId));
    persistAddedMessage(conversationId, message);
  };

  const changeMessages = (conversationId: string, change: (messages: ChatMessage[]) => ChatMessage[]) =>
    setState((state) => ({
      conversations: changeConversation(state.conversations, conversationId, (conversation) => ({
        ...conversation,
        messages: change(conversation.messages),
        updatedAt: Date.now(),
      })),
    }));

  return {
    addMessage(conversationId: string, message: ChatMessage): void {
      add(conversationId, message);
    },

    /** Adds the message at the end when there is none with the id `afterMessageId`. */
    insertMessageAfter(conversationId: string, message: ChatMessage, afterMessageId: string): void {
      add(conversationId, message, afterMessageId);
    },

    /** Replaces the message's text and keeps its images. */
    editMessage(conversationId: string, messageId: string, newContent: string): void {
      changeMessages(conversationId, (messages) =>
        changeMessage(messages, messageId, (message) => ({
          ...message,
          content: withReplacedText(message.content, newContent),
        })),
      );
      save(conversationId, messageId);
    },

    deleteMessage(conversationId: string, messageId: string): void {
      if (!getState().conversationIndex.has(conversationId)) return;
      changeMessages(conversationId, (messages) => messages.filter((message) => message.id !== messageId));
      deleteMessages(conversationId, { ids: [messageId] });
    },

    /** Removes the message and everything after it. */
    deleteMessagesFrom(conversationId: string, messageId: string): void {
      if (!getState().conversationIndex.has(conversationId)) return;
      changeMessages(conversationId, (messages) => messagesBefore(messages, messageId));
      deleteMessages(conversationId, { fromId: messageId });
    },

    /** Removes all messages of one run. */
    deleteLoopMessages(conversationId: string, loopId: string): void {
      const messages = getState().conversations[conversationId]?.messages ?? [];
      const ids = messages.filter((message) => message.loopId === loopId).map((message) => message.id);
      if (ids.length === 0) return;
      changeMessages(conversationId, (all) => all.filter((message) => message.loopId !== loopId));
      deleteMessages(conversationId, { ids });
    },

    updateMessageModelRuntimeContext(conversationId: string, messageId: string, context: string): void {
      edit(conversationId, messageId, (message) =>
        message.role === "user" ? { ...message, modelRuntimeContext: context } : message,
      );
      save(conversationId, messageId);
    },

    // The functions from here on do not store their changes: these are stored when the message is saved next.

    updateMessageUsage(conversationId: string, usage: MessageUsage, messageId: string): void {
      const { inputTokens, outputTokens, cacheReadInputTokens, cacheCreationInputTokens } = usage;
      editAnswer(conversationId, messageId, (message) => ({
        ...message,
        usage: { inputTokens, outputTokens, cacheReadInputTokens, cacheCreationInputTokens },
      }));
    },

    updateMessageThinking(conversationId: string, thinking: string, messageId: string): void {
      editAnswer(conversationId, messageId, (message) => ({ ...message, thinking }));
    },

    setLastMessageContent(conversationId: string, text: string, messageId: string): void {
      edit(conversationId, messageId, (message) => ({ ...message, content: text }));
    },

    setMessageTermination(conversationId: string, messageId: string, record: RunTerminationRecord): void {
      editAnswer(conversationId, messageId, (message) => ({ ...message, termination: record }));
    },

    /** Adds a tool call to the `toolCallsForContext` of the run's last answer, which are kept for the model. */
    appendToolCallContext(conversationId: string, loopId: string, context: ChatToolCallContext): void {
      const messages = getState().conversations[conversationId]?.messages;
      const last = messages?.findLast((message) => message.role === "assistant" && message.loopId === loopId);
      if (!last) return;
      editAnswer(conversationId, last.id, (message) => ({
        ...message,
        toolCallsForContext: [...(message.toolCallsForContext ?? []), context],
      }));
    },
  };
}

function withReplacedText(content: ChatMessage["content"], text: string): ChatMessage["content"] {
  if (typeof content === "string") return text;
  const others = content.filter((block) => block.type !== "text");
  return others.length > 0 ? [...others, { type: "text", text }] : text;
}
