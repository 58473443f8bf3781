import { timeFormat } from "../../../shared/timeFormat.ts";
import { getLocale } from "./language.ts";

/** Formats a time in the user's language. The time of day has 24 hours in every language, such as 17:32. */
export function formatDate(time: number, options: Intl.DateTimeFormatOptions): string {
  return timeFormat(getLocale(), { hourCycle: "h23", ...options }).format(time);
}
