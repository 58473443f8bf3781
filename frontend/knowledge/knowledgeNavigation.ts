import { create } from "zustand";
import { listKnowledge } from "../../shared/api/knowledge.ts";
import { useSettingsStore } from "../settings/settingsStore.ts";
import { callRoute } from "../shell/api/localApi.ts";
import type { LinkOpener } from "../shell/features/Feature.ts";
import { listedDocuments, withoutAnchor } from "./listing.ts";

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

/** Knows "客户/汉堡.md", "knowledge/客户/汉堡.md" and a file's whole path, also percent-encoded. */
export const openKnowledgeLink: LinkOpener = async (target) => {
  const link = target.replace(/\\|%5C/gi, "/");
  // Whoever names the folder means a page, though it may be gone.
  const wanted = /(?:^|\/)(?:knowledge\/|(?=\.raw\/))(.+)/i.exec(link)?.[1];
  if (wanted === undefined) {
    const pages = listedDocuments(await callRoute(listKnowledge, {}));
    if (!pages.some(({ path }) => path === withoutAnchor(link))) return false;
  }
  useKnowledgeNavigationStore.getState().open(wanted ?? link);
  useSettingsStore.getState().setViewMode(KNOWLEDGE_VIEW);
  return true;
};
