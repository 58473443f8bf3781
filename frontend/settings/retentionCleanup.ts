import type { ConversationIndexEntry } from "../../shared/conversation.ts";

const DAY_MS = 86_400_000;

/** After how many days without a change the user may let old conversations go. */
export const RETENTION_PERIODS = [30, 90, 180];

interface CleanupOptions {
  retentionDays: number;
  /** Pinned, open and running ones: the rule itself doesn't know them. */
  protectedConversationIds?: ReadonlySet<string>;
  now?: number;
}

/** The conversations that the clean-up may delete: old ones that belong to nothing. */
export function findConversationsEligibleForRetentionCleanup(
  conversations: ConversationIndexEntry[],
  { retentionDays, protectedConversationIds = new Set(), now = Date.now() }: CleanupOptions,
): ConversationIndexEntry[] {
  // Any other number, 0 above all, must never delete more than the user has agreed to.
  const days = RETENTION_PERIODS.includes(retentionDays) ? retentionDays : Math.max(...RETENTION_PERIODS);
  const cutOff = now - days * DAY_MS;
  return conversations.filter(
    ({ id, projectId, scheduledTaskId, triggerId, imChannelId, updatedAt }) =>
      !projectId &&
      !scheduledTaskId &&
      !triggerId &&
      !imChannelId &&
      !protectedConversationIds.has(id) &&
      Number.isFinite(updatedAt) &&
      updatedAt < cutOff,
  );
}
