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
 * The usage records as they are stored. A busy year written out in full would take most of the page's storage, and
 * settings could no longer be saved. So conversation ids and model names are written once, in `names`. An entry is a
 * row of numbers: the places of its names, then its counts.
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

/** Drops damaged records and those of another version. The host's history brings most of them back. */
export function unpackUsage(text: string | null): StoredUsage {
  try {
    const packed: Packed = JSON.parse(text ?? "{}");
    if (packed.version === VERSION) return unpack(packed);
  } catch {
    // Damaged records are treated as if there were none.
  }
  return { records: [], conversationTotals: {} };
}

/**
 * Written for speed: a year has tens of thousands of rows, and the dashboard waits for them. So each row is turned into
 * its object in one step.
 */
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
