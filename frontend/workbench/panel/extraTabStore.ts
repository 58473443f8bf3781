import { create } from "zustand";

/** What the panel can show besides the workbench's own tabs: a subagent's run, or a picture that is no file. */
export type ExtraContent =
  { kind: "run"; conversationId: string; runKey: string } | { kind: "picture"; address: string };

interface ExtraTabState {
  /** The run or picture that the user has opened last; null once it is closed. */
  content: ExtraContent | null;
  isActive: boolean;
}

export const useExtraTabStore = create<ExtraTabState>()(() => ({ content: null, isActive: false }));
