import { create } from "zustand";

interface NoticeBadgeState {
  /** How much has happened in a conversation while the user looked elsewhere. Never holds a zero. */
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
