import { getLocale } from "./language.ts";

const formats = new Map<string, Intl.DateTimeFormat>();

/** Making a format takes far longer than using it, and lists show thousands of times. */
export function formatDate(time: number, options: Intl.DateTimeFormatOptions): string {
  const locale = getLocale();
  const key = locale + JSON.stringify(options);
  const known = formats.get(key) ?? new Intl.DateTimeFormat(locale, options);
  formats.set(key, known);
  return known.format(time);
}
