import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { SessionUsageSnapshot } from "../../../shared/api/conversations.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";
import { AtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import type { ConversationFolders } from "../ConversationFolders.ts";
import { readLines } from "../readLines.ts";
import { count, readUsageEntry, sumOf, type TokenCounts } from "./usageEntries.ts";

/** What an agent session reports about the tokens that it has used. */
export interface SessionStatistics {
  getSessionStats(): {
    tokens: Partial<TokenCounts & { total: number }>;
    cost?: number | { total?: number };
  };
  getContextUsage():
    | { tokens: number | null; contextWindow: number; percent: number | null }
    | null
    | undefined;
}

/** Knows how many tokens each conversation has used and how full its context is. */
export class RuntimeSessionUsageService {
  readonly #folders: ConversationFolders;
  readonly #snapshots = new Map<string, SessionUsageSnapshot>();
  readonly #writers = new Map<string, AtomicJsonFileWriter>();

  constructor(folders: ConversationFolders) {
    this.#folders = folders;
  }

  capture(conversationId: string, session: SessionStatistics): SessionUsageSnapshot {
    const snapshot = toSnapshot(session);
    this.#snapshots.set(conversationId, snapshot);
    return snapshot;
  }

  async captureAndPersist(conversationId: string, session: SessionStatistics): Promise<SessionUsageSnapshot> {
    const snapshot = this.capture(conversationId, session);
    // A failure does no harm: the counts can be worked out again from the session's file.
    await this.persist(conversationId, snapshot).catch(() => {});
    return snapshot;
  }

  async persist(conversationId: string, snapshot = this.get(conversationId)): Promise<void> {
    if (!snapshot) return;
    const path = this.#pathOf(conversationId);
    const writer = this.#writers.get(path) ?? new AtomicJsonFileWriter(path, { indentation: 0 });
    this.#writers.set(path, writer);
    await this.#folders.write(conversationId, () => writer.write(snapshot));
  }

  get(conversationId: string): SessionUsageSnapshot | null {
    return this.#snapshots.get(conversationId) ?? null;
  }

  async getOrLoad(conversationId: string): Promise<SessionUsageSnapshot | null> {
    const known = this.get(conversationId);
    if (known) return known;
    const stored = await readJsonFile(this.#pathOf(conversationId)).catch(() => undefined);
    const snapshot = isSnapshot(stored)
      ? stored
      : await recount(this.#folders.agentSession(conversationId)).catch(() => null);
    // If a run has ended while the file was being read, its counts are newer: keep those.
    if (snapshot && !this.#snapshots.has(conversationId)) this.#snapshots.set(conversationId, snapshot);
    return this.get(conversationId);
  }

  #pathOf(conversationId: string): string {
    return join(this.#folders.agentSession(conversationId), "usage.json");
  }
}

function toSnapshot(session: SessionStatistics): SessionUsageSnapshot {
  const { tokens: counted, cost } = session.getSessionStats();
  const tokens = {
    input: count(counted.input),
    output: count(counted.output),
    cacheRead: count(counted.cacheRead),
    cacheWrite: count(counted.cacheWrite),
  };
  const context = session.getContextUsage();
  return {
    tokens: { ...tokens, total: count(counted.total) || sumOf(tokens) },
    cost: count(typeof cost === "object" ? cost.total : cost),
    context:
      context && context.contextWindow > 0
        ? {
            tokens: context.tokens,
            contextWindow: context.contextWindow,
            percent: Number.isFinite(context.percent) ? context.percent : null,
          }
        : null,
  };
}

/** Adds up the tokens in the newest session file; null if it has no usage entries. */
async function recount(folder: string): Promise<SessionUsageSnapshot | null> {
  const names = (await readdir(folder)).filter((name) => name.endsWith(".jsonl"));
  const files = await Promise.all(
    names.map(async (name) => ({ path: join(folder, name), time: (await stat(join(folder, name))).mtimeMs })),
  );
  const newest = files.toSorted((a, b) => b.time - a.time)[0];
  if (!newest) return null;
  const tokens = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
  let cost = 0;
  let entries = 0;
  for await (const line of readLines(newest.path)) {
    const entry = readUsageEntry(line);
    if (!entry) continue;
    entries++;
    cost += entry.cost;
    for (const kind of Object.keys(tokens) as (keyof TokenCounts)[]) tokens[kind] += entry.tokens[kind];
  }
  return entries > 0 ? { tokens: { ...tokens, total: sumOf(tokens) }, cost, context: null } : null;
}

function isSnapshot(value: unknown): value is SessionUsageSnapshot {
  if (!isRecord(value) || !isRecord(value.tokens) || typeof value.cost !== "number") return false;
  const { input, output, cacheRead, cacheWrite, total } = value.tokens;
  return (
    [input, output, cacheRead, cacheWrite, total].every(Number.isFinite) &&
    (value.context === null || (isRecord(value.context) && Number.isFinite(value.context.contextWindow)))
  );
}
