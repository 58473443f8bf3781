import type { ChatAssistantMessage, ChatConversation, ChatMessage } from "../../../shared/conversation.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { answerOf } from "../../messages/group/answerOf.ts";
import type { SpokenAnswer } from "../speech/BroadcastPlayback.ts";
import { type CompactReply, parseCompactAssistantResponse, selectCompactSpeechText } from "./compactReply.ts";
import { compactTranscript, stripInjectedSections } from "./compactTranscript.ts";

export type CompactRow =
  | { message: ChatMessage & { role: "user" }; text: string }
  | { message: ChatAssistantMessage; parts: CompactReply };

/** The row of each message, so that while an answer streams only its own row is worked out again. */
const knownRows = new WeakMap<ChatMessage, CompactRow>();

/**
 * The rows that the panel shows. Empty ones are left out, except for the last answer: the state of the run and its tool
 * calls stand below it.
 */
export function compactRows(messages: readonly ChatMessage[]): CompactRow[] {
  return compactTranscript(messages)
    .map(rowOf)
    .filter((row, place, rows) =>
      "text" in row ? row.text : place === rows.length - 1 || row.parts.markdown,
    );
}

function rowOf(message: ChatMessage): CompactRow {
  const known = knownRows.get(message);
  if (known) return known;
  const row: CompactRow =
    message.role === "assistant"
      ? { message, parts: parseCompactAssistantResponse(stripInjectedSections(answerOf(message).text)) }
      : { message: message as ChatMessage & { role: "user" }, text: stripInjectedSections(textOf(message)) };
  knownRows.set(message, row);
  return row;
}

/**
 * What is to be spoken now. Each text of an answer counts by itself, so one that announces a tool call is spoken
 * although another text follows. A question that the user asks during a run begins a new turn: its answer is spoken
 * even if he has silenced the one before.
 */
export function spokenAnswerOf({ id, messages, status }: ChatConversation): SpokenAnswer | undefined {
  const question = messages.findLast(({ role, isSystem }) => role === "user" && !isSystem);
  const answer = messages.at(-1);
  if (!question) return undefined;
  const turn = { conversationId: id, turnId: question.id, running: status === "running" };
  const part =
    answer?.role === "assistant" ? answer.timeline?.findLast(({ type }) => type === "text") : undefined;
  if (!part || !("content" in part)) return { ...turn, messageId: "", text: "", closed: false };
  const closed = part.status !== "streaming";
  const parts = parseCompactAssistantResponse(stripInjectedSections(part.content));
  const text = selectCompactSpeechText(parts, { streaming: !closed });
  return { ...turn, messageId: part.id, text, closed };
}
