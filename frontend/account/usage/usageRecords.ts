import type { DailyUsageEntry, DailyUsageRecord } from "../../../shared/api/conversations.ts";
import { localDay } from "../../../shared/localTime.ts";

export const MAX_DAYS = 400;

export const COUNTS = [
  "requests",
  "inputTokens",
  "outputTokens",
  "cacheReadTokens",
  "cacheCreationTokens",
] as const;

/** `inputTokens` does not include the tokens that were read from or written to the provider's cache. */
export type UsageCounts = Record<(typeof COUNTS)[number], number>;
export type ConversationTotals = Record<string, UsageCounts>;

export const EMPTY_CONVERSATION_USAGE: UsageCounts = {
  requests: 0,
  inputTokens: 0,
  outputTokens: 0,
  cacheReadTokens: 0,
  cacheCreationTokens: 0,
};

export function localUsageDate(): string {
  return localDay(new Date());
}

export function entryTotalTokens(counts: UsageCounts): number {
  return counts.inputTokens + counts.outputTokens + counts.cacheReadTokens + counts.cacheCreationTokens;
}

/** Adds `counts` to `sum` itself, without a copy. */
export function addTo<Sum extends UsageCounts>(sum: Sum, counts: UsageCounts): Sum {
  sum.requests += counts.requests;
  sum.inputTokens += counts.inputTokens;
  sum.outputTokens += counts.outputTokens;
  sum.cacheReadTokens += counts.cacheReadTokens;
  sum.cacheCreationTokens += counts.cacheCreationTokens;
  return sum;
}

/** The records with one more turn on that day. Only what changes is copied. */
export function withTurn(
  records: DailyUsageRecord[],
  date: string,
  turn: DailyUsageEntry,
): DailyUsageRecord[] {
  const day = records.find((record) => record.date === date);
  if (!day) return withinLimit([...records, { date, entries: [turn] }]);
  const known = day.entries.find(
    ({ model, conversationId }) => model === turn.model && conversationId === turn.conversationId,
  );
  const entries = known
    ? day.entries.map((entry) => (entry === known ? addTo({ ...known }, turn) : entry))
    : [...day.entries, turn];
  return records.map((record) => (record === day ? { date, entries } : record));
}

/**
 * The records with the host's history in them. Page and host have counted the same turns, so the two are never added
 * up: where the host knows a conversation, its entries replace the page's, except for the conversations in `keepOwn`.
 * Conversations that the host no longer knows, because they were deleted, keep the page's entries.
 */
export function withHostHistory(
  records: DailyUsageRecord[],
  history: DailyUsageRecord[],
  keepOwn: ReadonlySet<string>,
): DailyUsageRecord[] {
  const replaced = new Set(
    history.flatMap(({ entries }) => entries.map(({ conversationId }) => conversationId)),
  );
  for (const conversationId of keepOwn) replaced.delete(conversationId);
  const days = new Map<string, DailyUsageEntry[]>();
  const take = (source: DailyUsageRecord[], ofReplaced: boolean) => {
    for (const { date, entries } of source) {
      const taken = entries.filter(({ conversationId }) => replaced.has(conversationId) === ofReplaced);
      if (taken.length > 0) days.set(date, [...(days.get(date) ?? []), ...taken]);
    }
  };
  take(records, false);
  take(history, true);
  return withinLimit([...days].map(([date, entries]) => ({ date, entries })));
}

function withinLimit(records: DailyUsageRecord[]): DailyUsageRecord[] {
  if (records.length <= MAX_DAYS) return records;
  return records.toSorted((a, b) => (a.date < b.date ? -1 : 1)).slice(-MAX_DAYS);
}

export function aggregateConversationTotals(records: DailyUsageRecord[]): ConversationTotals {
  const totals: ConversationTotals = {};
  for (const entry of records.flatMap(({ entries }) => entries)) {
    const { conversationId } = entry;
    if (conversationId)
      totals[conversationId] = addTo(totals[conversationId] ?? { ...EMPTY_CONVERSATION_USAGE }, entry);
  }
  return totals;
}

/** Takes the larger of each count. Both sources have counted the same usage, so adding them up would count it twice. */
export function mergeConversationTotals(
  current: ConversationTotals,
  persisted: ConversationTotals,
): ConversationTotals {
  const merged = { ...current };
  for (const [conversationId, counts] of Object.entries(persisted)) {
    const larger = { ...counts };
    for (const name of COUNTS) larger[name] = Math.max(counts[name], current[conversationId]?.[name] ?? 0);
    merged[conversationId] = larger;
  }
  return merged;
}
