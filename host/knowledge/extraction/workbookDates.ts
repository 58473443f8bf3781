import { attributeOf, localName, readXml } from "./markup.ts";

/** The last two ranges are the Chinese ones. */
const BUILT_IN_DATE_FORMATS = [
  [14, 22],
  [27, 36],
  [50, 58],
] as const;
const DAY_SECONDS = 86_400;
/** The day after 9999-12-31. */
const END_OF_DATES = 2_958_466;

/** For each cell style of a workbook, whether it shows a number as a date or a time of day. */
export function readDateStyles(stylesXml: string): boolean[] {
  const ownFormats = new Map<number, string>();
  const styles: boolean[] = [];
  let isInCellStyles = false;
  for (const event of readXml(stylesXml)) {
    if (event.kind === "text") continue;
    const name = localName(event.name);
    if (name === "cellXfs") isInCellStyles = event.kind === "open";
    if (event.kind === "close") continue;
    const id = Number(attributeOf(event.attributes, "numFmtId"));
    if (name === "numFmt") ownFormats.set(id, attributeOf(event.attributes, "formatCode") ?? "");
    if (name === "xf" && isInCellStyles) styles.push(isDateFormat(id, ownFormats.get(id)));
  }
  return styles;
}

function isDateFormat(id: number, code: string | undefined): boolean {
  if (code === undefined) return BUILT_IN_DATE_FORMATS.some(([first, last]) => id >= first && id <= last);
  // The "D" of "USD" and the "d" of "[Red]" are no days.
  return /[yd]/i.test(code.slice(0, 255).replace(/"[^"]*"|\[[^\]]*\]|[\\_*]./g, ""));
}

/** A workbook counts days; nothing when the value is no such count. */
export function isoDateOf(value: string, countsFrom1904: boolean): string | undefined {
  const days = value.trim() === "" ? Number.NaN : Number(value);
  if (!(days >= 0 && days < END_OF_DATES)) return undefined;
  // The count from 1900 includes a 29 February that never was.
  const start = countsFrom1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, days < 61 ? 31 : 30);
  const seconds = Math.round(days * DAY_SECONDS);
  const [date, time = ""] = new Date(start + seconds * 1000).toISOString().split(/[T.]/);
  if (seconds < DAY_SECONDS) return time;
  return seconds % DAY_SECONDS === 0 ? date : `${date} ${time}`;
}
