/*
 * Runs the cleanup filter over one list in which nearly every entry has a single reason to be
 * kept, with a fixed `now` so that ages are exact.
 */
import { expect, test } from "vitest";
import type { ConversationIndexEntry } from "../../shared/conversation.ts";
import { findConversationsEligibleForRetentionCleanup } from "./retentionCleanup.ts";

test("only old conversations that belong to nothing may go", () => {
  const now = Date.UTC(2026, 0, 1);
  const daysOld = (days: number) => now - days * 86_400_000;
  // Entries are 400 days old unless `fields` says otherwise, so age alone would keep none of them.
  const entry = (id: string, fields: object) => ({ id, updatedAt: daysOld(400), ...fields });
  const entries = [
    entry("old", {}),
    entry("at the limit", { updatedAt: daysOld(30) }),
    entry("project", { projectId: "p" }),
    entry("task", { scheduledTaskId: "t" }),
    entry("trigger", { triggerId: "t" }),
    entry("channel", { imChannelId: "c" }),
    entry("protected", {}),
    entry("undated", { updatedAt: undefined }),
    entry("recent", { updatedAt: daysOld(100) }),
  ] as ConversationIndexEntry[];
  const eligible = (retentionDays: number) =>
    findConversationsEligibleForRetentionCleanup(entries, {
      retentionDays,
      protectedConversationIds: new Set(["protected"]),
      now,
    }).map(({ id }) => id);
  // The entry of exactly 30 days equals the cut-off and stays.
  expect(eligible(30)).toEqual(["old", "recent"]);
  // These fall back to 180 days, which keeps the entry of 100 days.
  for (const invalid of [0, -1, Number.NaN]) expect(eligible(invalid)).toEqual(["old"]);
});
