import { create } from "zustand";
import { useSettingsStore } from "../settings/settingsStore.ts";
import type { LinkOpener } from "../shell/features/Feature.ts";

export const KNOWLEDGE_VIEW = "localKnowledgeBase";

interface KnowledgeNavigationStore {
  /** The page that a link elsewhere has asked for, as the link writes it; kept until the knowledge page takes it. */
  pendingPath: string | null;
  open(path: string): void;
  clear(): void;
}

export const useKnowledgeNavigationStore = create<KnowledgeNavigationStore>((set) => ({
  pendingPath: null,
  open: (path) => set({ pendingPath: path }),
  clear: () => set({ pendingPath: null }),
}));

/** Links like "knowledge/客户/汉堡.md". The Markdown reader has percent-encoded their backslashes. */
export const knowledgeLinkOpener: LinkOpener = (target) => {
  const path = /(?:^|\/)knowledge\/([^#]+\.md)(?:#.*)?$/i.exec(target.replace(/\\|%5C/gi, "/"))?.[1];
  if (path === undefined) return undefined;
  return () => {
    useKnowledgeNavigationStore.getState().open(path);
    useSettingsStore.getState().setViewMode(KNOWLEDGE_VIEW);
  };
};
