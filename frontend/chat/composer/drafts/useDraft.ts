import { useCallback, useSyncExternalStore } from "react";
import type { ChatInputDraft } from "./ChatInputDraft.ts";
import { chatInputDraftRepository } from "./ChatInputDraftRepository.ts";

/**
 * One thing that a composer's view needs to know of its draft. Select something that typing leaves alone, so that
 * a key press draws nothing but its character.
 */
export function useDraft<Selected>(key: string, select: (draft: ChatInputDraft) => Selected): Selected {
  const subscribe = useCallback(
    (listener: () => void) => chatInputDraftRepository.subscribe(key, listener),
    [key],
  );
  return useSyncExternalStore(subscribe, () => select(chatInputDraftRepository.read(key)));
}
