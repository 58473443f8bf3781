import type { ChatAssistantMessage, ChatMessage } from "../../shared/conversation.ts";
import { mailNotices } from "../../shared/mailNotices.ts";

const LONGEST_CALL = 200;

/** The answers of the run that a message belongs to. */
export function answersBeside(
  message: ChatMessage,
  messages: readonly ChatMessage[],
): ChatAssistantMessage[] {
  const { loopId } = message;
  return messages
    .filter((one) => one.role === "assistant")
    .filter((one) => one === message || (loopId !== undefined && one.loopId === loopId));
}

/**
 * What a run has not done, whatever its answers say: models believe what they read. `messages` are those of the
 * conversation, where a mail may have left later.
 */
export function undoneIn(answers: ChatAssistantMessage[], messages: readonly ChatMessage[]): string[] {
  const since = messages.slice(messages.indexOf(answers[0] as ChatMessage));
  const notices = new Set<unknown>(mailNotices(since.flatMap(callsIn)));
  const undone = answers.flatMap(({ termination }) => termination?.undone ?? []);
  const failures = answers.flatMap(callsIn).flatMap(({ id, name, input, noticeCard: card }) => {
    const mail = card?.type === "sent-mail" && notices.has(card) ? card.sentMail : undefined;
    // A review of the memory reads it as the user's words, and would keep what was refused.
    const what = name.startsWith("memory_") ? "" : ` ${JSON.stringify(input)}`;
    const call = `${name}${what}`.slice(0, LONGEST_CALL).toWellFormed();
    if (mail?.state === "failed" || undone.includes(id)) return `Not done then: ${call}`;
    if (mail?.state === "unconfirmed") return `Perhaps not sent then: ${call}`;
    return mail?.rejected.length ? `Not delivered to: ${mail.rejected.join(", ")}` : [];
  });
  return [...new Set(failures)];
}

const callsIn = (message: ChatMessage) => (message.role === "assistant" && message.toolCalls) || [];
