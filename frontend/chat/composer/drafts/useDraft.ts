import { useCallback, useSyncExternalStore } from "react";
import type { ChatInputDraft } from "./ChatInputDraft.ts";
import { chatInputDraftRepository } from "./ChatInputDraftRepository.ts";

/**
 * Lets a view follow one part of its composer's draft. `select` should return something that typing does not change, or
 * each key press draws the view again.
 */
export function useDraft<Selected>(key: string, select: (draft: ChatInputDraft) => Selected): Selected {
  const subscribe = useCallback(
    (listener: () => void) => chatInputDraftRepository.subscribe(key, listener),
    [key],
  );
  return useSyncExternalStore(subscribe, () => select(chatInputDraftRepository.read(key)));
}
