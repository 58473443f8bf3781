import { de } from "./de.ts";
import { en, type GridTexts } from "./en.ts";
import { nl } from "./nl.ts";
import { zhCn } from "./zhCn.ts";
import { zhTw } from "./zhTw.ts";

/** The grid's languages by their codes. The page that embeds a grid passes one of them to `Spreadsheet.locale`. */
export const gridTexts = { en, "zh-cn": zhCn, "zh-tw": zhTw, de, nl } satisfies Record<string, GridTexts>;

export type GridLanguage = keyof typeof gridTexts;
