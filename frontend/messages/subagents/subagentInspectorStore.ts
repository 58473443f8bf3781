import { create } from "zustand";
import { contributionsTo } from "../../shell/features/places.ts";

interface SubagentSelection {
  conversationId: string;
  runKey: string;
}

interface SubagentInspectorState {
  selection: SubagentSelection | null;
  /**
   * The tabs that were open beside the chat when the user opened the subagent's run. The run's own tab stands behind
   * them.
   */
  anchorTabIds: string[];
  open(selection: SubagentSelection): void;
  close(): void;
}

/** The delegated run whose transcript the user wants to see beside the chat. */
export const useSubagentInspectorStore = create<SubagentInspectorState>()((set) => ({
  selection: null,
  anchorTabIds: [],
  open(selection) {
    const anchorTabIds = contributionsTo("sidePanel").flatMap((panel) =>
      panel.tabIdsOf(selection.conversationId),
    );
    set({ selection, anchorTabIds });
  },
  close: () => set({ selection: null }),
}));
