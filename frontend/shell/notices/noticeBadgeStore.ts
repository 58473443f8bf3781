import { create } from "zustand";

interface NoticeBadgeState {
  /** How many notices each conversation got while the user was elsewhere. Without any it has no entry. */
  counts: Record<string, number>;
  increment(conversationId: string): void;
  clear(conversationId: string): void;
  clearAll(): void;
}

export const useNoticeBadgeStore = create<NoticeBadgeState>()((set) => ({
  counts: {},
  increment: (id) => set(({ counts }) => ({ counts: { ...counts, [id]: (counts[id] ?? 0) + 1 } })),
  clear: (id) =>
    set((state) => {
      const { [id]: count, ...counts } = state.counts;
      return count === undefined ? state : { counts };
    }),
  clearAll: () => set({ counts: {} }),
}));
