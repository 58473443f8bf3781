import { isRecord } from "../../../shared/isRecord.ts";
import { ifText, jsonIn, recordOf } from "../../../shared/looseValues.ts";

/** Numbers of tokens, with the names that agent sessions use. */
export interface TokenCounts {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

/** An entry of an agent session that used tokens. */
export interface UsageEntry {
  id: string | undefined;
  kind: "answer" | "toolResult" | "summary";
  model: string | undefined;
  time: unknown;
  tokens: TokenCounts;
  cost: number;
}

/** Reads one line of a session file; undefined if it says nothing about tokens. */
export function readUsageEntry(line: Buffer): UsageEntry | undefined {
  // Skip all other lines without parsing them: they can be very long, and most have no usage.
  if (!line.includes('"usage"')) return undefined;
  const entry = jsonIn(line.toString());
  if (!isRecord(entry)) return undefined;
  const message = recordOf(entry.message);
  const kind = kindOf(entry.type, message.role);
  const usage = kind === "summary" ? entry.usage : message.usage;
  if (kind === undefined || !isRecord(usage) || Object.keys(usage).length === 0) return undefined;
  return {
    id: ifText(entry.id),
    kind,
    model: ifText(message.model),
    time: entry.timestamp ?? message.timestamp,
    tokens: {
      input: count(usage.input),
      output: count(usage.output),
      cacheRead: count(usage.cacheRead),
      cacheWrite: count(usage.cacheWrite),
    },
    cost: isRecord(usage.cost) ? count(usage.cost.total) : 0,
  };
}

export function sumOf({ input, output, cacheRead, cacheWrite }: TokenCounts): number {
  return input + output + cacheRead + cacheWrite;
}

export function count(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}

function kindOf(type: unknown, role: unknown): UsageEntry["kind"] | undefined {
  if (type === "compaction" || type === "branch_summary") return "summary";
  if (type !== "message") return undefined;
  if (role === "assistant") return "answer";
  return role === "toolResult" ? "toolResult" : undefined;
}
