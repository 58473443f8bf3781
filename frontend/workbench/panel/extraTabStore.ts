import { create } from "zustand";

/** What the panel shows beside the workbench's own tabs: a delegated run, or a picture that is no file. */
export type ExtraContent =
  { kind: "run"; conversationId: string; runKey: string } | { kind: "picture"; address: string };

interface ExtraTabState {
  /** The one that was asked for last. */
  content: ExtraContent | null;
  isActive: boolean;
}

export const useExtraTabStore = create<ExtraTabState>()(() => ({ content: null, isActive: false }));
