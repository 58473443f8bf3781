import type {
  ChatConversation,
  ChatMessage,
  ConversationJournalEvent,
  MessagePage,
} from "../../../shared/conversation.ts";
import {
  changeConversationIndex,
  commitConversationEvents,
  readAllConversationMessages,
  readConversationMessagePage,
  removeConversationJournal,
} from "../../shell/desktopBridge/conversations.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import type { ListedConversations } from "../chat/chatState.ts";
import { conversationTodoClient } from "../todos/ConversationTodoClient.ts";
import { type ConversationRemoval, ConversationRemovals } from "./ConversationRemovals.ts";
import { ConversationWriteBehind } from "./ConversationWriteBehind.ts";
import { pageStorage } from "./pageStorage.ts";
import { RetryingTask } from "./RetryingTask.ts";
import { SavingNotice } from "./SavingNotice.ts";
import { UnsentEntries } from "./UnsentEntries.ts";

const VISIBLE_TURNS = 24;
const INDEX_FLUSH_INTERVAL_MS = 2000;
/**
 * How many characters a closing page may still send. Browsers allow its last requests 64 KiB in all, and a character
 * can take three bytes.
 */
const MOST_AT_PAGE_END = 20_000;
const LEFT_WRITES = "tavo-left-writes";

const log = createLogger("conversationStorage");

const conversationWriters = new Map<string, ConversationWriteBehind>();

function writerOf(conversationId: string): ConversationWriteBehind {
  let writer = conversationWriters.get(conversationId);
  if (!writer) {
    const notice = new SavingNotice();
    writer = new ConversationWriteBehind({
      commit: (events) => commitConversationEvents(conversationId, events),
      onFailed: (error) => notice.failed(error),
      onSettled: () => notice.settled(),
      onRefused: (event, error) => {
        log.error("The host cannot store an event", { conversationId, eventId: event.eventId, error });
        useToastStore.getState().addToast({
          type: "error",
          title: getI18n().chat.messageNotSaved,
          message: error.message,
          duration: 0,
        });
      },
    });
    conversationWriters.set(conversationId, writer);
  }
  return writer;
}

function nextJournalEventId(): string {
  return `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 10)}`;
}

/** The message as it is stored: without image bytes, which lie in files, and never as still streaming. */
function stripForDisk(message: ChatMessage): ChatMessage {
  const { content } = message;
  return {
    ...message,
    ...(message.isStreaming && { isStreaming: false }),
    ...(typeof content !== "string" && {
      content: content.map((block) =>
        block.type === "image" ? { ...block, source: { ...block.source, data: "" } } : block,
      ),
    }),
  };
}

/** Stores a new message, or the newest state of a known one. */
export function upsertMessage(conversationId: string, message: ChatMessage): void {
  writerOf(conversationId).enqueue({
    eventId: nextJournalEventId(),
    type: "message.upsert",
    message: stripForDisk(message),
  });
}

/** Deletes the named messages, or one message with everything after it. */
export function deleteMessages(conversationId: string, target: { ids: string[] } | { fromId: string }): void {
  const writer = writerOf(conversationId);
  if ("fromId" in target) {
    writer.enqueue({ eventId: nextJournalEventId(), type: "messages.truncate", fromId: target.fromId });
    return;
  }
  for (const messageId of target.ids) {
    writer.enqueue({ eventId: nextJournalEventId(), type: "message.delete", messageId });
  }
}

/** Resolves once the host has stored everything of this conversation; fails while it cannot. */
export async function flushConversationWrites(conversationId: string): Promise<void> {
  await conversationWriters.get(conversationId)?.flush();
}

export async function flushWrites(): Promise<void> {
  await Promise.all([...conversationWriters.values()].map((writer) => writer.flush()));
}

/**
 * Called when a page closes without having been asked to save, as when the user reloads it. It cannot wait for the
 * host's answer, so the next page sends the same writes again.
 */
export function sendWritesAtPageEnd(): void {
  const left: [string, ConversationJournalEvent[]][] = [];
  let room = MOST_AT_PAGE_END;
  for (const [conversationId, { unconfirmed }] of conversationWriters) {
    if (unconfirmed.length === 0) continue;
    // This last request may get lost. So the events are also kept for the page that is loaded next, which sends them
    // again. The host stores an event that arrives twice only once.
    left.push([conversationId, unconfirmed]);
    const { length } = JSON.stringify(unconfirmed);
    if (length > room) continue;
    room -= length;
    commitConversationEvents(conversationId, unconfirmed, { unqueued: true, outlivesPage: true }).catch(
      () => {},
    );
  }
  try {
    if (left.length > 0) sessionStorage.setItem(LEFT_WRITES, JSON.stringify(left));
  } catch (error) {
    log.warn("The page's last writes are lost", error);
  }
}

/** Sends the writes that the last page left. Must be called before a conversation is read. */
export function resumeLeftWrites(): void {
  const left = globalThis.sessionStorage?.getItem(LEFT_WRITES);
  if (!left) return;
  sessionStorage.removeItem(LEFT_WRITES);
  for (const [conversationId, events] of JSON.parse(left) as [string, ConversationJournalEvent[]][]) {
    if (conversationRemovals.has(conversationId)) continue;
    for (const event of events) writerOf(conversationId).enqueue(event);
  }
}

/** The newest turns, or the last ones before `beforeOffset`. Fails when the host cannot read them. */
export async function loadMessagePage(conversationId: string, beforeOffset?: number): Promise<MessagePage> {
  await flushConversationWrites(conversationId);
  return readConversationMessagePage(conversationId, { beforeOffset, maxTurns: VISIBLE_TURNS });
}

/** All messages of the conversation. Fails when the host cannot read them. */
export async function loadMessages(conversationId: string): Promise<ChatMessage[]> {
  await flushConversationWrites(conversationId);
  return (await readAllConversationMessages(conversationId)).messages;
}

/**
 * Moves the messages of an imported conversation, or of one that an old version stored whole, into its journal. Fails
 * when the host does not have all of them. The ids of the events come from the messages, so that repeating a move
 * changes nothing.
 */
export async function migrateConversation({ id, messages }: ChatConversation): Promise<void> {
  const writer = writerOf(id);
  for (const message of messages) {
    writer.enqueue({
      eventId: `migrated-${message.id}`,
      type: "message.upsert",
      message: stripForDisk(message),
    });
  }
  if (!(await writer.flush())) throw new Error(`The host refused a part of the conversation ${id}`);
}

let newestIndex: ListedConversations = new Map();
export const unsentEntries = new UnsentEntries(pageStorage);
const indexUpload = new RetryingTask(async () => {
  const index = newestIndex;
  const unsent = [...unsentEntries];
  const changed = unsent.flatMap((id) => index.get(id) ?? []);
  const removed = unsent.filter((id) => !index.has(id));
  await changeConversationIndex(Object.fromEntries(changed.map((entry) => [entry.id, entry])), removed);
  unsentEntries.delete(unsent.filter((id) => newestIndex.get(id) === index.get(id)));
}, INDEX_FLUSH_INTERVAL_MS);

/**
 * Sends the host the index entries of these conversations, or tells it that they are gone, two seconds after the first
 * change.
 */
export function uploadIndex(listed: ListedConversations, changedIds: readonly string[]): void {
  newestIndex = listed;
  unsentEntries.add(changedIds);
  indexUpload.schedule();
}

export function flushIndex(): Promise<void> {
  return indexUpload.flush();
}

export const conversationRemovals = new ConversationRemovals(pageStorage, removeFromHost);

async function removeFromHost({ conversationId, workspacePath }: ConversationRemoval): Promise<void> {
  await conversationWriters.get(conversationId)?.discard();
  // Send the waiting index entries first: one that arrived later would bring the conversation back. On a full disk this
  // fails, and the removal goes on all the same, since it makes room.
  await flushIndex().catch(() => {});
  await removeConversationJournal(conversationId, workspacePath ?? undefined);
  await conversationTodoClient.remove(conversationId);
  conversationWriters.delete(conversationId);
}
