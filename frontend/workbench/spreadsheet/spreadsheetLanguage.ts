import { Spreadsheet } from "../../grid/Spreadsheet.ts";
import { type GridLanguage, gridTexts } from "../../grid/texts/tables.ts";

const TRADITIONAL = ["zh-tw", "zh-hk", "zh-mo", "zh-hant"];
const SIMPLIFIED = ["zh", "zh-cn", "zh-sg", "zh-hans"];

/** The grid's language for a language of the program. */
export function resolveSpreadsheetLang(locale = "en"): GridLanguage {
  const lowered = locale.toLowerCase();
  if (SIMPLIFIED.includes(lowered)) return "zh-cn";
  if (TRADITIONAL.includes(lowered)) return "zh-tw";
  return (["de", "nl"] as const).find((language) => lowered.startsWith(language)) ?? "en";
}

/** Sets the language of all grids that are made from now on. */
export function setSpreadsheetLocale(locale: string): void {
  const language = resolveSpreadsheetLang(locale);
  Spreadsheet.locale(language, gridTexts[language]);
}
