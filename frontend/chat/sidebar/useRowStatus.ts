import { create } from "zustand";
import { useChatStore } from "../../conversations/chat/chatStore.ts";

/**
 * By conversation id, the last end of a run that the user has seen. It is not kept in the row, which disappears when
 * its section is folded.
 */
const useSeenEnds = create<Record<string, string | undefined>>()(() => ({}));

/** The run status that a conversation's row shows, and a function that notes that the user has seen it. */
export function useRowStatus(id: string) {
  const status = useChatStore(({ conversations }) => conversations[id]?.status ?? "idle");
  const turn = useChatStore(({ conversations }) => conversations[id]?.messages.at(-1)?.loopId);
  const end = `${status} ${turn}`;
  const isSeen = useSeenEnds((seen) => seen[id] === end);
  return [isSeen ? "idle" : status, () => useSeenEnds.setState({ [id]: end })] as const;
}
