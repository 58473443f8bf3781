import type { DailyUsageEntry, DailyUsageRecord } from "../../../shared/api/conversations.ts";
import { COUNTS, type ConversationTotals, type UsageCounts } from "./usageRecords.ts";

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

function unpack({ names, days, totals }: Packed): StoredUsage {
  const nameAt = (row: number[], index: number) => names[row[index] as number] ?? "";
  const records = days.map(([date, rows]) => {
    const entries: DailyUsageEntry[] = [];
    for (let at = 0; at < rows.length; at += 2 + COUNTS.length) {
      const [conversationId, model] = [nameAt(rows, at), nameAt(rows, at + 1)];
      entries.push({ usageSchemaVersion: 2, conversationId, model, ...countsAt(rows, at + 2) });
    }
    return { date, entries };
  });
  const conversationTotals: ConversationTotals = {};
  for (let at = 0; at < totals.length; at += 1 + COUNTS.length) {
    conversationTotals[nameAt(totals, at)] = countsAt(totals, at + 1);
  }
  return { records, conversationTotals };
}

function countsAt(row: number[], at: number): UsageCounts {
  return {
    requests: row[at] ?? 0,
    inputTokens: row[at + 1] ?? 0,
    outputTokens: row[at + 2] ?? 0,
    cacheReadTokens: row[at + 3] ?? 0,
    cacheCreationTokens: row[at + 4] ?? 0,
  };
}
