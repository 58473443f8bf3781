import { readdir } from "node:fs/promises";
import { join } from "node:path";
import {
  type DailyUsageEntry,
  type DailyUsageRecord,
  USAGE_WITHOUT_MODEL,
} from "../../../shared/api/conversations.ts";
import { localDay } from "../../../shared/localTime.ts";
import { type ConversationFolders, isConversationId } from "../ConversationFolders.ts";
import { readLines } from "../readLines.ts";
import { readUsageEntry, sumOf, type UsageEntry } from "./usageEntries.ts";

/** Adds up the tokens of all agent sessions by day, conversation and model. */
export class RuntimeUsageHistoryService {
  readonly #folders: ConversationFolders;

  constructor(folders: ConversationFolders) {
    this.#folders = folders;
  }

  async listDailyRecords(): Promise<DailyUsageRecord[]> {
    const days = new Map<string, Map<string, DailyUsageEntry>>();
    /** Ids of the entries already added. The same entry can stand in several session files. */
    const counted = new Set<string>();
    for (const conversationId of (await namesIn(this.#folders.root)).filter(isConversationId)) {
      const folder = this.#folders.agentSession(conversationId);
      for (const name of await namesIn(folder)) {
        if (!name.endsWith(".jsonl")) continue;
        try {
          for await (const line of readLines(join(folder, name))) {
            const entry = readUsageEntry(line);
            if (!entry || (entry.id && counted.has(entry.id))) continue;
            if (add(entry, conversationId, days) && entry.id) counted.add(entry.id);
          }
        } catch {
          // A session file that cannot be read is skipped, so that the others still count.
        }
      }
    }
    return [...days].toSorted(byKey).map(([date, rows]) => ({
      date,
      entries: [...rows.values()].toSorted((a, b) => (a.model < b.model ? -1 : a.model > b.model ? 1 : 0)),
    }));
  }
}

/** Adds an entry to its day. Returns false for one without a date or tokens, which is left out. */
function add(
  { kind, model, time, tokens }: UsageEntry,
  conversationId: string,
  days: Map<string, Map<string, DailyUsageEntry>>,
): boolean {
  const date = dayOf(time);
  if (date === undefined || sumOf(tokens) === 0) return false;
  const name = model ?? USAGE_WITHOUT_MODEL[kind === "summary" ? kind : "toolResult"];
  const rows = days.get(date) ?? new Map<string, DailyUsageEntry>();
  days.set(date, rows);
  const key = `${conversationId} ${name}`;
  const row = rows.get(key) ?? {
    usageSchemaVersion: 2,
    conversationId,
    model: name,
    requests: 0,
    inputTokens: 0,
    outputTokens: 0,
    cacheReadTokens: 0,
    cacheCreationTokens: 0,
  };
  rows.set(key, row);
  if (kind === "answer") row.requests++;
  row.inputTokens += tokens.input;
  row.outputTokens += tokens.output;
  row.cacheReadTokens += tokens.cacheRead;
  row.cacheCreationTokens += tokens.cacheWrite;
  return true;
}

/** The day in the user's time zone, because the pages count their own usage by such days too. */
function dayOf(time: unknown): string | undefined {
  const date = new Date(typeof time === "number" || typeof time === "string" ? time : Number.NaN);
  return Number.isNaN(date.getTime()) ? undefined : localDay(date);
}

async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}

function byKey([a]: [string, unknown], [b]: [string, unknown]): number {
  return a < b ? -1 : 1;
}
