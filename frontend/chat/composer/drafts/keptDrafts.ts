import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { conversationIndexComplete } from "../../../conversations/index/conversationIndex.ts";
import { queuedChatMessages } from "../../../run/admission/QueuedChatMessageStore.ts";
import type { Stop } from "../../../shell/features/Feature.ts";
import { KeptRecords } from "../../../shell/KeptRecords.ts";
import { onFlush } from "../../../shell/pageLifecycle.ts";
import { draftOf, returnQueuedMessage } from "../../queue/returnQueuedMessage.ts";
import { attachmentsBeingRead, attachPaths } from "../attachments/attach.ts";
import { type ChatInputDraft, EMPTY_DRAFT, hasContent, joinDrafts } from "./ChatInputDraft.ts";
import { chatInputDraftRepository as drafts } from "./ChatInputDraftRepository.ts";

interface KeptDraft {
  key: string;
  draft: ChatInputDraft;
}

const keptDrafts = new KeptRecords<KeptDraft>({
  folder: "unsent-messages",
  keyOf: ({ key }) => key,
  async read(key) {
    // Photos of the last run's drafts may still be loading: a quit right after the start would lose them.
    await attachmentsBeingRead(key);
    const draft = readUnsent(key);
    if (!hasContent(draft)) return undefined;
    // Read again from their files: ten photos are more than the host takes at once, and the text would go with them.
    const images = draft.images.map((image) => (image.filePath ? { ...image, data: "" } : image));
    return { key, draft: { ...draft, images } };
  },
});

/** All that would be lost with the page: what is on its way, what waits for its turn, and what is being written. */
function readUnsent(key: string): ChatInputDraft {
  const waiting = queuedChatMessages
    .all()
    .filter(({ conversationId }) => drafts.keyFor(conversationId) === key)
    .map(draftOf);
  return [drafts.readOutgoing(key) ?? EMPTY_DRAFT, ...waiting].reduceRight(
    (written, earlier) => joinDrafts(earlier, written),
    drafts.read(key),
  );
}

/** Keeps what the user has written and not sent. The start does not wait for what an earlier run has left. */
export function keepDrafts(): Stop {
  const keep = (key: string) => {
    if (hasContent(readUnsent(key))) keptDrafts.keepSoon(key);
    else void keptDrafts.keepNow(key);
  };
  const stops = [
    onFlush(() => {
      // The end of the running turn would send the next one, and the agent would begin what nobody sees the end of.
      queuedChatMessages.all().reverse().forEach(returnQueuedMessage);
      return Promise.all(drafts.keys().map((key) => keptDrafts.keepNow(key)));
    }),
    drafts.changed.on(keep),
    queuedChatMessages.subscribe((conversationId) => keep(drafts.keyFor(conversationId))),
  ];
  void restoreDrafts();
  return () => {
    for (const stop of stops) stop();
  };
}

async function restoreDrafts(): Promise<void> {
  // Until the list is complete, a conversation may only seem to be gone.
  await conversationIndexComplete();
  const { conversationIndex } = useChatStore.getState();
  const known = new Set([null, ...conversationIndex.keys()].map((id) => drafts.keyFor(id)));
  await keptDrafts.restore(({ key, draft }) => {
    // A draft without its conversation is kept: a damaged list of chats may be restored later.
    if (!known.has(key)) return;
    drafts.putBack(key, { ...EMPTY_DRAFT, ...draft, images: draft.images.filter(({ data }) => data) });
    void attachPaths(
      key,
      draft.images.flatMap(({ data, filePath }) => (data ? [] : (filePath ?? []))),
    );
  });
}
