import { baseName } from "../../../shared/fileNames.ts";
import { type UnmarkedEncoding, unmarkedEncoding } from "../../../shared/unmarkedEncoding.ts";
import { exists, readTextFilePreview } from "../../shell/desktopBridge/fileSystem.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { panelTexts } from "../../shell/i18n/texts/panel.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import { type FileVersion, isSameVersion, isUnreachable, readVersion } from "./fileVersion.ts";
import { noteContent } from "./knownContents.ts";
import { readFileBytes } from "./previewUrl.ts";
import { BINARY_AUTO_LOAD_LIMITS, getRendererType, isTextType, type RendererType } from "./rendererType.ts";
import { wasLeftUnfinished } from "./unfinishedOpening.ts";

export const TEXT_PREVIEW_LIMIT = 512 * 1024;

/** What stands in a text file, as far as it was read. */
export interface LoadedText {
  content: string;
  truncated: boolean;
  binary: boolean;
  /** The bytes are no UTF-8, but in this encoding, or in one that we cannot tell. */
  foreign?: string;
}

/** What the panel knows of a file before it is drawn. */
export type Preview =
  | { state: "failed"; reason: string; isUnreachable: boolean }
  /** Too large to be drawn unasked, or the window has hung over it. */
  | { state: "heldBack"; version: FileVersion }
  | { state: "shown"; type: RendererType; version: FileVersion; text?: LoadedText };

/** Viewers read their files by themselves; only texts come along. */
export async function loadPreview(path: string, allowsLarge: boolean): Promise<Preview> {
  const type = getRendererType(path);
  try {
    const version = await readVersion(path);
    const isHeldBack = !allowsLarge && (isLarge(type, version) || wasLeftUnfinished(path));
    if (isHeldBack) return { state: "heldBack", version };
    return { state: "shown", type, ...(isTextType(type) ? await readStill(path, version) : { version }) };
  } catch (error) {
    return { state: "failed", reason: await readFailure(path, error), isUnreachable: isUnreachable(error) };
  }
}

/** A file that is written all the time never holds still. The panel follows later changes anyway. */
const MOST_READS = 3;

/** The text with its own version: the file may be written between the look at the one and the other. */
async function readStill(
  path: string,
  known: FileVersion,
): Promise<{ version: FileVersion; text: LoadedText }> {
  let version = known;
  for (let reads = 1; ; reads++) {
    const text = await readText(path);
    const present = await readVersion(path);
    if (isSameVersion(present, version) || reads === MOST_READS) {
      await noteContent(path, version, text.content);
      return { version, text };
    }
    version = present;
  }
}

/** As the user knows them. */
const ENCODING_NAMES: Record<UnmarkedEncoding, string> = {
  gb18030: "GBK",
  "windows-1252": "Windows-1252",
  macintosh: "Macintosh",
  "windows-1251": "Windows-1251",
  "euc-kr": "EUC-KR",
  shift_jis: "Shift_JIS",
  big5: "Big5",
};

/** What decoding has put in the place of what is no UTF-8. */
const UNREADABLE = "\uFFFD";

const RICH_TEXT = "{\\rtf";

async function readText(path: string): Promise<LoadedText> {
  const text = await readTextFilePreview(path, TEXT_PREVIEW_LIMIT);
  // A letter in this format is a text of commands to its reader: only Word and its like show what it says.
  if (text.content.startsWith(RICH_TEXT)) return { ...text, binary: true };
  if (!text.content.includes(UNREADABLE)) return text;
  const bytes = await readFileBytes(path, { limit: TEXT_PREVIEW_LIMIT });
  const decodeAs = (encoding: string) => {
    try {
      // A character that the limit has cut in half is left out.
      return new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: text.truncated });
    } catch {
      return undefined;
    }
  };
  // The bytes are sound UTF-8: the file itself holds that sign.
  if (decodeAs("utf-8") !== undefined) return text;
  const foreign = ENCODING_NAMES[unmarkedEncoding(bytes)];
  const content = decodeAs(foreign);
  return content === undefined ? { ...text, foreign: "unknown" } : { ...text, content, foreign };
}

export function isLarge(type: RendererType, version: FileVersion | undefined): boolean {
  return (version?.size ?? 0) > (BINARY_AUTO_LOAD_LIMITS[type] ?? Number.POSITIVE_INFINITY);
}

async function readFailure(path: string, error: unknown): Promise<string> {
  const { fileNotFound, failedToReadFile } = getTexts(panelTexts);
  const isThere = await exists(path).catch(() => true);
  return isThere ? failureText(error) || failedToReadFile : `${fileNotFound}: ${baseName(path)}`;
}
