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
    // After a start, photos of the restored drafts may still be loading. If the user quits right then, the drafts must
    // not be saved without them.
    await attachmentsBeingRead(key);
    const draft = readUnsent(key);
    if (!hasContent(draft)) return undefined;
    // Images are saved without their bytes and read from their files again. The bytes of ten photos are more than the
    // host takes in one request, and the text would be lost with them.
    const images = draft.images.map((image) => (image.filePath ? { ...image, data: "" } : image));
    return { key, draft: { ...draft, images } };
  },
});

/**
 * All that would be lost with the page: the message that is being sent, the queued ones, and the draft in the composer.
 */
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

/**
 * Saves what the user has written and not sent, and restores what was saved before this start of the program. The start
 * does not wait for that.
 */
export function keepDrafts(): Stop {
  const keep = (key: string) => {
    if (hasContent(readUnsent(key))) keptDrafts.keepSoon(key);
    else void keptDrafts.keepNow(key);
  };
  const stops = [
    onFlush(() => {
      // The page is closing. Put queued messages back into their composers: the next one would be sent as soon as the
      // running turn ends, and nobody would see its answer.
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
  // Until the index is complete, a conversation that exists may seem to be deleted.
  await conversationIndexComplete();
  const { conversationIndex } = useChatStore.getState();
  const known = new Set([null, ...conversationIndex.keys()].map((id) => drafts.keyFor(id)));
  await keptDrafts.restore(({ key, draft }) => {
    // A draft whose conversation is unknown stays on the disk: a damaged index may be restored later.
    if (!known.has(key)) return;
    drafts.putBack(key, { ...EMPTY_DRAFT, ...draft, images: draft.images.filter(({ data }) => data) });
    void attachPaths(
      key,
      draft.images.flatMap(({ data, filePath }) => (data ? [] : (filePath ?? []))),
    );
  });
}
