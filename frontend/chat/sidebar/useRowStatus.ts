import { create } from "zustand";
import { useChatStore } from "../../conversations/chat/chatStore.ts";

/** By conversation, the end of a run that the user has seen. Rows come and go with their section. */
const useSeenEnds = create<Record<string, string | undefined>>()(() => ({}));

/** The conversation's run status, and what takes note of how the run has ended. */
export function useRowStatus(id: string) {
  const status = useChatStore(({ conversations }) => conversations[id]?.status ?? "idle");
  const turn = useChatStore(({ conversations }) => conversations[id]?.messages.at(-1)?.loopId);
  const end = `${status} ${turn}`;
  const isSeen = useSeenEnds((seen) => seen[id] === end);
  return [isSeen ? "idle" : status, () => useSeenEnds.setState({ [id]: end })] as const;
}
