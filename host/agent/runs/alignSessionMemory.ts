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
  const isNew = session.messages.length === 0;
  // What is to be replaced comes along: it is back should the user take that back.
  if (isNew) await seedEarlierTurns(session, request, readImages);
  await followRemovals(session, request, journal);
  if (isNew || session.messages.length > 0) return;
  const { history, replacedMessageIds = [] } = request;
  const firstReplaced = history.findIndex(({ id }) => replacedMessageIds.includes(id));
  const standing = history.slice(0, firstReplaced < 0 ? undefined : firstReplaced);
  await seedEarlierTurns(session, { ...request, history: standing }, readImages);
}

async function followRemovals(
  session: AgentSession,
  { conversationId, userMessageId, replacedMessageIds = [] }: BackendChatRequest,
  journal: ConversationJournalService,
): Promise<void> {
  const removed = session.removedTurns();
  if (session.turns().length + removed.length === 0) return;
  // The page stores a message before it asks for the answer, unless it replaces another one, which then still stands.
  // Where that is not so, no journal says what stands.
  const [storedId = userMessageId] = replacedMessageIds;
  const hasJournal = await journal.hasMessage(conversationId, storedId);
  const standing = (ids: string[]) =>
    Promise.all(ids.map((turn) => !hasJournal || journal.hasMessage(conversationId, turn)));
  if (hasJournal) {
    // What the user has removed, he can have brought back.
    const isBack = await standing(removed);
    await session.returnTurns(removed.filter((turn, position) => isBack[position] && turn !== userMessageId));
  }
  const turns = session.turns();
  const stands = await standing(turns);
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
