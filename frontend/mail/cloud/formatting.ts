import { getLocale } from "../../shell/i18n/language.ts";

export function formatCount(count: number | null | undefined): string {
  return count === undefined || count === null ? "—" : count.toLocaleString(getLocale());
}

/** The cloud service gives times in local time. A text that is not a time is shown as it is. */
export function formatRecordTime(text: string | undefined): string {
  if (!text) return "—";
  const time = new Date(text.replace(" ", "T"));
  if (Number.isNaN(time.getTime())) return text;
  return time.toLocaleString(getLocale(), { dateStyle: "medium", timeStyle: "short" });
}
