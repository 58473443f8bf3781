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
  /** The file's encoding if it is not UTF-8, or "unknown" if nobody can tell. */
  foreign?: string;
}

/** What the panel knows of a file before it is drawn. */
export type Preview =
  | { state: "failed"; reason: string; isUnreachable: boolean }
  /** The user has to ask for this file: it is large, or the window once froze or crashed while opening it. */
  | { state: "heldBack"; version: FileVersion }
  | { state: "shown"; type: RendererType; version: FileVersion; text?: LoadedText };

/**
 * Finds out how a file can be shown. Only texts are read here; the viewers of all other types read their files
 * themselves.
 */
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

/**
 * How often a text is read at most, until it no longer changes during the reading. Some files are written all the time,
 * and the panel follows later changes anyway.
 */
const MOST_READS = 3;

/** Reads a text together with its version, and again if the file is written in between, so that the two match. */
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

/** The encodings under the names that users know. */
const ENCODING_NAMES: Record<UnmarkedEncoding, string> = {
  gb18030: "GBK",
  "windows-1252": "Windows-1252",
  macintosh: "Macintosh",
  "windows-1251": "Windows-1251",
  "euc-kr": "EUC-KR",
  shift_jis: "Shift_JIS",
  big5: "Big5",
};

/** Decoding puts this character in the place of bytes that are no UTF-8. */
const UNREADABLE = "\uFFFD";

const RICH_TEXT = "{\\rtf";

async function readText(path: string): Promise<LoadedText> {
  const text = await readTextFilePreview(path, TEXT_PREVIEW_LIMIT);
  // The text of an RTF document consists of formatting commands, which mean nothing to a reader. Only programs like
  // Word can show it.
  if (text.content.startsWith(RICH_TEXT)) return { ...text, binary: true };
  if (!text.content.includes(UNREADABLE)) return text;
  const bytes = await readFileBytes(path, { limit: TEXT_PREVIEW_LIMIT });
  const decodeAs = (encoding: string) => {
    try {
      // With `stream`, a last character that the limit has cut in half is left out.
      return new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: text.truncated });
    } catch {
      return undefined;
    }
  };
  // The bytes are valid UTF-8, so the file itself holds the character `UNREADABLE`.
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
