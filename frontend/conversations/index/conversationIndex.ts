import type { ChatConversation } from "../../../shared/conversation.ts";
import { listConversations } from "../../shell/desktopBridge/conversations.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import type { ListedConversations } from "../chat/chatState.ts";
import { useChatStore } from "../chat/chatStore.ts";
import { conversationDeleted } from "../chat/conversationActions.ts";
import { storeMessage } from "../chat/replacedTurns.ts";
import {
  conversationRemovals,
  flushIndex,
  flushWrites,
  migrateConversation,
  resumeLeftWrites,
  sendWritesAtPageEnd,
  unsentEntries,
  uploadIndex,
} from "../storage/conversationStorage.ts";
import { pageStorage } from "../storage/pageStorage.ts";
import { RetryingTask } from "../storage/RetryingTask.ts";
import { ConversationIndexPersistence, readEntries } from "./ConversationIndexPersistence.ts";
import { DeferredConversationIndexPersistence } from "./DeferredConversationIndexPersistence.ts";

const log = createLogger("conversationIndex");

/**
 * Fills the list of conversations and keeps its two copies up to date: the page's and the host's. Only the main window
 * runs this.
 */
export async function startConversationIndex(): Promise<() => void> {
  const persistence = new ConversationIndexPersistence(pageStorage, unsentEntries);
  const localCopy = new DeferredConversationIndexPersistence(persistence);
  const { index: cached, legacyConversations } = persistence.load();
  useChatStore.setState(({ conversationIndex }) => ({
    conversationIndex: new Map([...withoutRemoved(cached), ...conversationIndex]),
  }));
  const known = useChatStore.getState().conversationIndex;

  const stops = [
    useChatStore.subscribe(({ conversationIndex }, previous) => {
      if (conversationIndex === previous.conversationIndex) return;
      localCopy.schedule(conversationIndex);
      // Before the host's index has been read, a conversation may be missing here that the host has. An upload could
      // then delete it there.
      if (previous.indexComplete) upload(conversationIndex, previous.conversationIndex);
    }),
    conversationDeleted.on((id) => persistence.forget([id])),
    onFlush(saveEverything),
    onFlush(() => localCopy.flush()),
  ];
  const onPageHide = () => {
    localCopy.flush();
    storeRunningAnswers();
    sendWritesAtPageEnd();
  };
  globalThis.addEventListener?.("pagehide", onPageHide);

  resumeLeftWrites();
  conversationRemovals.resume();
  void moveLegacyConversations(legacyConversations).then((moved) => persistence.forget(moved));
  await readHostIndex(known);

  return () => {
    globalThis.removeEventListener?.("pagehide", onPageHide);
    for (const stop of stops) stop();
  };
}

/**
 * Resolves once the store's index names every conversation there is. Before that, a clean-up would take the missing
 * ones for deleted.
 */
export function conversationIndexComplete(): Promise<void> {
  return new Promise((resolve) => {
    if (useChatStore.getState().indexComplete) resolve();
    const stop = useChatStore.subscribe(({ indexComplete }) => {
      if (!indexComplete) return;
      stop();
      resolve();
    });
  });
}

/**
 * Called before the page closes. It stops the runs, which end with the page, and stores what their answers hold so far.
 */
async function saveEverything(): Promise<void> {
  const { conversations, cancelStreaming } = useChatStore.getState();
  for (const { id, status } of Object.values(conversations)) if (status === "running") cancelStreaming(id);
  await Promise.allSettled([flushWrites(), flushIndex()]);
}

/** Stores unfinished answers as they are: the page is closing and cannot wait for their end. */
function storeRunningAnswers(): void {
  useChatStore.getState().flushTokenBuffer();
  for (const { id, messages } of Object.values(useChatStore.getState().conversations)) {
    for (const message of messages) if (message.isStreaming) storeMessage(id, message);
  }
}

function upload(index: ListedConversations, previous: ListedConversations): void {
  const changed = changedIds(index, previous);
  const removed = [...previous.keys()].filter((id) => !index.has(id));
  uploadIndex(index, [...changed, ...removed]);
  // The host lets a conversation's files be read only once it knows the workspace.
  const hasNewWorkspace = changed.some((id) => {
    const workspacePath = index.get(id)?.workspacePath;
    return workspacePath && workspacePath !== previous.get(id)?.workspacePath;
  });
  // Send the index only after the current step, which may go on to change it, for example by taking the title from the
  // first message: the host writes the whole index each time.
  if (hasNewWorkspace) queueMicrotask(() => flushIndex().catch(() => {}));
}

function changedIds(index: ListedConversations, previous: ListedConversations): string[] {
  return [...index.keys()].filter((id) => index.get(id) !== previous.get(id));
}

/**
 * Reads the host's index, and tries again until the host answers. Resolves after the first try, so that the page can go
 * on with its own copy.
 */
async function readHostIndex(known: ListedConversations): Promise<void> {
  const reading = new RetryingTask(async () => {
    const { entries } = await listConversations();
    hydrate(known, withoutRemoved(readEntries(entries)));
  }, 0);
  reading.schedule();
  await reading.flush().catch((error) => log.warn("The host's index could not be read yet", error));
}

/**
 * Merges the host's index into the page's. The host's entry counts, unless this page, or the one before it, has changed
 * its own and not sent it yet.
 */
function hydrate(known: ListedConversations, stored: ListedConversations): void {
  const { conversationIndex: ours } = useChatStore.getState();
  // If the browser was killed, the page's copy of the list may be older than the host's, even for entries that count as
  // unsent.
  const isOutdated = (id: string) => (stored.get(id)?.updatedAt ?? 0) > (ours.get(id)?.updatedAt ?? 0);
  const isNewerHere = (id: string) =>
    ours.get(id) !== known.get(id) || (ours.has(id) && unsentEntries.has(id) && !isOutdated(id));
  const merged = new Map([...ours, ...[...stored].filter(([id]) => !isNewerHere(id))]);
  useChatStore.setState({ conversationIndex: merged, indexComplete: true });
  const unsent = changedIds(merged, stored);
  if (unsent.length > 0) uploadIndex(merged, unsent);
}

function withoutRemoved(listed: ListedConversations): ListedConversations {
  return new Map([...listed].filter(([id]) => !conversationRemovals.has(id)));
}

/**
 * Moves conversations that an old version stored in the page to the host. Gives the ids of those that the host now
 * holds whole; the others are tried again at the next start.
 */
async function moveLegacyConversations(conversations: ChatConversation[]): Promise<string[]> {
  const moves = await Promise.allSettled(
    conversations.map(async (conversation) => {
      await migrateConversation(conversation);
      return conversation.id;
    }),
  );
  return moves.filter((move) => move.status === "fulfilled").map((move) => move.value);
}
