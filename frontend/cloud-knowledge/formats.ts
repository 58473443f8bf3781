/*
 * Turns dates, storage sizes, file types and counts into the strings that the views show. Texts
 * come from the current language, and "soon" is measured against the present time. A missing or
 * unreadable date does not throw: it yields a placeholder or the raw string.
 */
import { format, getTexts } from "../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../shell/i18n/texts/cloudKnowledge.ts";

const DAY_MS = 24 * 60 * 60 * 1000;
const SOON_DAYS = 30;

/** The day on which the service expires, and whether that is within the next 30 days. */
export function formatExpireTime(raw: string): { text: string; isSoon: boolean } {
  if (!raw) return { text: getTexts(cloudKnowledgeTexts).panel.neverExpires, isSoon: false };
  const [date] = /^\d{4}-\d{2}-\d{2}/.exec(raw) ?? [];
  if (!date) return { text: raw, isSoon: false };
  // Rounds up: with two hours left this is 1, which counts as soon, while an hour past the end
  // gives 0, which does not.
  const daysLeft = Math.ceil((new Date(raw).getTime() - Date.now()) / DAY_MS);
  return { text: date, isSoon: daysLeft > 0 && daysLeft <= SOON_DAYS };
}

export function formatStorageMB(megabytes: number): string {
  // 0.5 becomes "512 KB", and 1536 becomes "1.5 GB".
  if (megabytes < 1) return `${(megabytes * 1024).toFixed(0)} KB`;
  if (megabytes < 1024) return `${megabytes.toFixed(1)} MB`;
  return `${(megabytes / 1024).toFixed(1)} GB`;
}

export function formatTime(value: string | undefined): string {
  if (!value) return "-";
  const time = new Date(value);
  if (Number.isNaN(time.getTime())) return value;
  return time.toLocaleString("zh-CN", {
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
  });
}

export function fileTypeLabel(type: string | undefined): string {
  return (type ?? "").toUpperCase();
}

/** Fills numbers into a text with their digits grouped, such as "12,345". */
export function withCounts(template: string, counts: Record<string, number | undefined>): string {
  // A missing count is shown as 0.
  const shown = Object.entries(counts).map(([name, count]) => [name, (count ?? 0).toLocaleString()]);
  return format(template, Object.fromEntries(shown));
}
