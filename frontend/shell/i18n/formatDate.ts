import { timeFormat } from "../../../shared/timeFormat.ts";
import { getLocale } from "./language.ts";

export function formatDate(time: number, options: Intl.DateTimeFormatOptions): string {
  return timeFormat(getLocale(), options).format(time);
}
