import { create } from "zustand";
import { useSettingsStore } from "../settings/settingsStore.ts";
import type { LinkOpener } from "../shell/features/Feature.ts";

export const KNOWLEDGE_VIEW = "localKnowledgeBase";

interface KnowledgeNavigationStore {
  /** The path of a link that the user has clicked elsewhere, as in a chat. Kept until the knowledge page opens it. */
  pendingPath: string | null;
  open(path: string): void;
  clear(): void;
}

export const useKnowledgeNavigationStore = create<KnowledgeNavigationStore>((set) => ({
  pendingPath: null,
  open: (path) => set({ pendingPath: path }),
  clear: () => set({ pendingPath: null }),
}));

/**
 * Opens links such as "knowledge/客户/汉堡.md". If a link has backslashes, the Markdown renderer has percent-encoded them.
 */
export const knowledgeLinkOpener: LinkOpener = (target) => {
  const path = /(?:^|\/)knowledge\/([^#]+\.md)(?:#.*)?$/i.exec(target.replace(/\\|%5C/gi, "/"))?.[1];
  if (path === undefined) return undefined;
  return () => {
    useKnowledgeNavigationStore.getState().open(path);
    useSettingsStore.getState().setViewMode(KNOWLEDGE_VIEW);
  };
};
