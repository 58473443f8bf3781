import { timeFormat } from "../../../shared/timeFormat.ts";
import { getLocale } from "./language.ts";

/** Times of day are written as 17:32 in every language. */
export function formatDate(time: number, options: Intl.DateTimeFormatOptions): string {
  return timeFormat(getLocale(), { hourCycle: "h23", ...options }).format(time);
}
