import type { ConversationIndexEntry } from "../../shared/conversation.ts";

const DAY_MS = 86_400_000;

/** The periods after which the user may delete old conversations, in days without a change. */
export const RETENTION_PERIODS = [30, 90, 180];

interface CleanupOptions {
  retentionDays: number;
  /** Pinned, open and running conversations. The function below cannot recognise them by itself. */
  protectedConversationIds?: ReadonlySet<string>;
  now?: number;
}

/** The conversations that may be deleted: old ones that belong to no project, scheduled task or chat channel. */
export function findConversationsEligibleForRetentionCleanup(
  conversations: ConversationIndexEntry[],
  { retentionDays, protectedConversationIds = new Set(), now = Date.now() }: CleanupOptions,
): ConversationIndexEntry[] {
  // If the number is none of the three periods, the longest one is used. 0, for instance, must not delete everything.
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
