import type { DailyUsageEntry, DailyUsageRecord } from "../../../shared/api/conversations.ts";
import {
  COUNTS,
  type ConversationTotals,
  EMPTY_CONVERSATION_USAGE,
  type UsageCounts,
} from "./usageRecords.ts";

const VERSION = 1;

export interface StoredUsage {
  records: DailyUsageRecord[];
  conversationTotals: ConversationTotals;
}

/**
 * A busy year written out in full would take most of the page's storage, and then no setting could be saved. So
 * each name is written once, and an entry is a row of numbers: its names' places, then its counts.
 */
interface Packed {
  version: number;
  names: string[];
  days: [date: string, rows: number[]][];
  totals: number[];
}

export function packUsage({ records, conversationTotals }: StoredUsage): string {
  const places = new Map<string, number>();
  const placeOf = (name: string) => {
    if (!places.has(name)) places.set(name, places.size);
    return places.get(name) as number;
  };
  const rowOf = (names: string[], counts: UsageCounts) => [
    ...names.map(placeOf),
    ...COUNTS.map((name) => counts[name]),
  ];
  const days: Packed["days"] = records.map(({ date, entries }) => [
    date,
    entries.flatMap((entry) => rowOf([entry.conversationId, entry.model], entry)),
  ]);
  const totals = Object.entries(conversationTotals).flatMap(([id, counts]) => rowOf([id], counts));
  return JSON.stringify({ version: VERSION, names: [...places.keys()], days, totals } satisfies Packed);
}

/** What is damaged or of another version counts as nothing; the host's history brings most of it back. */
export function unpackUsage(text: string | null): StoredUsage {
  try {
    const packed: Packed = JSON.parse(text ?? "{}");
    if (packed.version === VERSION) return unpack(packed);
  } catch {
    // As if there were none.
  }
  return { records: [], conversationTotals: {} };
}

/** A year has tens of thousands of rows, and the dashboard waits for them: each becomes one object, in one step. */
function unpack({ names, days, totals }: Packed): StoredUsage {
  let row: number[] = [];
  let at = 0;
  const next = () => row[at++] ?? 0;
  const records = days.map(([date, rows]) => {
    const entries: DailyUsageEntry[] = [];
    for (row = rows, at = 0; at < row.length; ) {
      entries.push({
        usageSchemaVersion: 2,
        conversationId: names[next()] ?? "",
        model: names[next()] ?? "",
        requests: next(),
        inputTokens: next(),
        outputTokens: next(),
        cacheReadTokens: next(),
        cacheCreationTokens: next(),
      });
    }
    return { date, entries };
  });
  const conversationTotals: ConversationTotals = {};
  for (row = totals, at = 0; at < row.length; ) {
    const counts = { ...EMPTY_CONVERSATION_USAGE };
    conversationTotals[names[next()] ?? ""] = counts;
    for (const name of COUNTS) counts[name] = next();
  }
  return { records, conversationTotals };
}
