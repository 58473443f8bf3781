import type { AgentSession } from "../../../runtime/sessions/AgentSession.ts";
import type { ConversationJournalService } from "../../conversations/journal/ConversationJournalService.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";
import { backendHistoryToRuntimeMessages } from "../history/runtimeMessages.ts";
import type { ReadStoredImages } from "../history/storedImages.ts";

/**
 * Makes the session remember what stands in the conversation before the message to answer, and nothing else. Turns
 * go by the id of their user message.
 */
export async function alignSessionMemory(
  session: AgentSession,
  request: BackendChatRequest,
  journal: ConversationJournalService,
  readImages: ReadStoredImages,
): Promise<void> {
  await forgetRemovedTurns(session, request, journal);
  if (session.messages.length === 0) await seedEarlierTurns(session, request, readImages);
}

async function forgetRemovedTurns(
  session: AgentSession,
  { conversationId, userMessageId, replacedMessageIds = [] }: BackendChatRequest,
  journal: ConversationJournalService,
): Promise<void> {
  const turns = session.turns();
  if (turns.length === 0) return;
  // The page stores a message before it asks for the answer, unless it replaces another one, which then still stands.
  // Where that is not so, no journal says what stands.
  const [storedId = userMessageId] = replacedMessageIds;
  const hasJournal = await journal.hasMessage(conversationId, storedId);
  const stands = await Promise.all(
    turns.map((turn) => !hasJournal || journal.hasMessage(conversationId, turn)),
  );
  // A message that is answered anew has its earlier answer there.
  session.keepTurns(new Set(turns.filter((turn, position) => stands[position] && turn !== userMessageId)));
  if (hasJournal) session.forgetAnswers(await journal.unansweredQuestions(conversationId));
  session.replaceTurns(new Set(replacedMessageIds));
}

/** For a session that is new, or whose files were lost: the page sends along what it knows. */
async function seedEarlierTurns(
  session: AgentSession,
  { history, userMessageId }: BackendChatRequest,
  readImages: ReadStoredImages,
): Promise<void> {
  // One after another: the photos of a long conversation would not fit into memory together.
  for (const entry of history.filter(({ id }) => id !== userMessageId)) {
    const messages = backendHistoryToRuntimeMessages([await readImages(entry)], "", session.model);
    if (entry.role === "user") session.markTurn(entry.id);
    await session.seed(messages.slice(0, 1));
  }
}
