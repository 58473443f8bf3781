import type { SessionUsageSnapshot } from "../../../shared/api/conversations.ts";

export function formatTokens(value: number): string {
  // Round to a whole number first: `toFixed` makes 1.1 of 1.15, which has no exact binary form.
  if (value >= 1_000_000) return `${(Math.round(value / 100_000) / 10).toFixed(1)}M`;
  return value >= 1000 ? `${(Math.round(value / 100) / 10).toFixed(1)}k` : String(value);
}

export function getContextColor(percent: number | null): string {
  if (percent !== null && percent > 90) return "#ef4444";
  return percent !== null && percent > 70 ? "var(--tavo-warning)" : "var(--tavo-text-muted)";
}

export function contextLabel(context: SessionUsageSnapshot["context"]): string {
  if (!context) return "? / ?";
  const share = context.percent === null ? "?" : `${context.percent.toFixed(1)}%`;
  return `${share} / ${formatTokens(context.contextWindow)}`;
}

/** Undefined while no token has been read. */
export function cacheHitRate({
  input,
  cacheRead,
  cacheWrite,
}: SessionUsageSnapshot["tokens"]): string | undefined {
  const read = input + cacheRead + cacheWrite;
  return read > 0 ? `${((cacheRead / read) * 100).toFixed(1)}%` : undefined;
}
