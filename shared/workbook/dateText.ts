import { isDatePattern } from "./readStyles.ts";

export type DateKind = "date" | "time" | "datetime" | "duration";

/** The day after 9999-12-31. */
const END_OF_DAYS = 2_958_466;

/** Whether a number format shows a day, a time, both or a duration; `undefined` if it shows another kind of number. */
export function dateKindOf(pattern = ""): DateKind | undefined {
  if (!isDatePattern(pattern)) return undefined;
  if (/\[[hms]+\]/i.test(pattern)) return "duration";
  const signs = pattern.replace(/"[^"]*"|\\.|\[[^\]]*\]|AM\/PM/gi, "");
  if (!/[hs]/i.test(signs)) return "date";
  return /[yd]/i.test(signs) ? "datetime" : "time";
}

/**
 * The day or time for which a cell's number stands. Day 1 is 1 January 1900, and 29 February 1900 counts as a day
 * although it never existed. A number that is no day, such as a phone number in a column of dates, stays as it is.
 */
export function dateText(days: number, kind: DateKind): string {
  const seconds = Math.round(days * 86_400);
  if (kind === "duration") {
    const [hours, minutes] = [Math.trunc(seconds / 3600), Math.abs(Math.trunc(seconds / 60) % 60)];
    return `${hours}:${String(minutes).padStart(2, "0")}:${String(Math.abs(seconds % 60)).padStart(2, "0")}`;
  }
  if (days < 0 || days >= END_OF_DAYS) return String(days);
  const sinceEpoch = (days < 60 ? 1 : 0) - 25_569;
  const [day = "", time = ""] = new Date((seconds + sinceEpoch * 86_400) * 1000).toISOString().split("T");
  const clock = time.slice(0, seconds % 60 === 0 ? 5 : 8);
  if (kind === "date") return day;
  return kind === "time" || days < 1 ? clock : `${day} ${clock}`;
}
