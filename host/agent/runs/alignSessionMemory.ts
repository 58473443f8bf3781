import type { Message } from "../../../runtime/models/types.ts";
import type { AgentSession } from "../../../runtime/sessions/AgentSession.ts";
import type { ConversationJournalService } from "../../conversations/journal/ConversationJournalService.ts";
import type { BackendChatRequest } from "./BackendChatRequest.ts";

/**
 * Takes out of the session what the user has taken out of the conversation. Turns go by the id of their user
 * message; the one to answer is asked anew when it stands there already.
 */
export async function forgetRemovedTurns(
  session: AgentSession,
  { conversationId, userMessageId }: BackendChatRequest,
  journal: ConversationJournalService,
): Promise<void> {
  const turns = session.turns();
  if (turns.length === 0) return;
  // A conversation without a journal has nothing that could have been removed.
  const hasJournal = await journal.hasMessage(conversationId, userMessageId);
  const kept: string[] = [];
  for (const turn of turns) {
    const stands = !hasJournal || (await journal.hasMessage(conversationId, turn));
    if (stands && turn !== userMessageId) kept.push(turn);
  }
  session.keepTurns(new Set(kept));
}

/** Gives an empty session the conversation so far. `messages` stand for the entries of the request's history. */
export function seedEarlierTurns(
  session: AgentSession,
  { history }: BackendChatRequest,
  messages: readonly Message[],
): void {
  const last = messages.at(-1)?.role === "user" ? messages.length - 1 : messages.length;
  for (const [position, message] of messages.slice(0, last).entries()) {
    const entry = history[position];
    if (entry?.role === "user") session.markTurn(entry.id);
    session.seed([message]);
  }
}
