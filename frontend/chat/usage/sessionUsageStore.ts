import { create } from "zustand";
import { readSessionUsage, type SessionUsageSnapshot } from "../../../shared/api/conversations.ts";
import { callRoute } from "../../shell/api/localApi.ts";

interface SessionUsageStore {
  /** The host's last answer for each conversation; null for one that has used nothing. */
  snapshots: Record<string, SessionUsageSnapshot | null>;
  /** Never fails: if the host does not answer, the last numbers stay. */
  refresh(conversationId: string): Promise<void>;
}

export const useSessionUsageStore = create<SessionUsageStore>()((set) => ({
  snapshots: {},
  refresh: (conversationId) =>
    callRoute(readSessionUsage, { conversationId }).then(
      (snapshot) => set(({ snapshots }) => ({ snapshots: { ...snapshots, [conversationId]: snapshot } })),
      () => {},
    ),
}));
