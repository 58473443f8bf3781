import { useChatStore } from "../../../conversations/chat/chatStore.ts";
import { conversationIndexComplete } from "../../../conversations/index/conversationIndex.ts";
import type { Stop } from "../../../shell/features/Feature.ts";
import { KeptRecords } from "../../../shell/KeptRecords.ts";
import { onFlush } from "../../../shell/pageLifecycle.ts";
import { type ChatInputDraft, EMPTY_DRAFT, hasContent } from "./ChatInputDraft.ts";
import { chatInputDraftRepository as drafts } from "./ChatInputDraftRepository.ts";

interface KeptDraft {
  key: string;
  draft: ChatInputDraft;
}

const keptDrafts = new KeptRecords<KeptDraft>({
  folder: "unsent-messages",
  keyOf: ({ key }) => key,
  async read(key) {
    const draft = drafts.readUnsent(key);
    return hasContent(draft) ? { key, draft } : undefined;
  },
});

/** Keeps what the user has written and not sent. The start does not wait for what an earlier run has left. */
export function keepDrafts(): Stop {
  const stops = [
    onFlush(() => Promise.all(drafts.keys().map((key) => keptDrafts.keepNow(key)))),
    drafts.changed.on((key) => {
      if (hasContent(drafts.readUnsent(key))) keptDrafts.keepSoon(key);
      else void keptDrafts.keepNow(key);
    }),
  ];
  void restoreDrafts();
  return () => {
    for (const stop of stops) stop();
  };
}

async function restoreDrafts(): Promise<void> {
  // Until then a conversation may only seem to be gone.
  await conversationIndexComplete();
  const { conversationIndex } = useChatStore.getState();
  const known = new Set([null, ...Object.keys(conversationIndex)].map((id) => drafts.keyFor(id)));
  await keptDrafts.restore(({ key, draft }) => {
    // The others wait for their conversations: the list of chats may be damaged, and mended later.
    if (known.has(key)) drafts.putBack(key, { ...EMPTY_DRAFT, ...draft });
  });
}
