import { useCallback, useSyncExternalStore } from "react";
import type { ChatInputDraft } from "./ChatInputDraft.ts";
import { chatInputDraftRepository } from "./ChatInputDraftRepository.ts";

/**
 * Gives a view one thing about its composer's draft. `select` something that typing does not change: then a key press
 * does not draw the view again.
 */
export function useDraft<Selected>(key: string, select: (draft: ChatInputDraft) => Selected): Selected {
  const subscribe = useCallback(
    (listener: () => void) => chatInputDraftRepository.subscribe(key, listener),
    [key],
  );
  return useSyncExternalStore(subscribe, () => select(chatInputDraftRepository.read(key)));
}
