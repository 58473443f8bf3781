import { format } from "numfmt";
import { BUILT_IN_FORMATS } from "./readStyles.ts";

/** What a format shows beside a number, mostly its currency: "$", "zł", "元/个". */
export function unitOf(pattern: string): string {
  // Those without a text in the file show the currency of each reader's country.
  if (Object.values(BUILT_IN_FORMATS).includes(pattern)) return "";
  const shown = format(pattern, 2, { throws: false });
  const [, before = "", after = ""] = /^(\D*)2(?:[.,]0+)?(\D*)$/.exec(shown) ?? [];
  // Where the format shows thousands, as "T€" or "万元", the cell still holds whole euros and yuan.
  const unit = /[\p{L}\p{Sc}].*/u.exec(before + after) ?? /\p{Sc}|(?<=[万亿])\S+/u.exec(shown);
  return unit?.[0].trim() ?? "";
}
