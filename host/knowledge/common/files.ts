import { createHash } from "node:crypto";
import { type Dirent, type Stats, statSync } from "node:fs";
import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { isMissing } from "../../../runtime/files/atomicFile.ts";
import { exists } from "../../../runtime/files/exists.ts";
import { decodeText } from "../../../runtime/tools/textFiles.ts";
import { isHousekeepingFile } from "../../../shared/fileNames.ts";
import { withSlashes } from "./text.ts";

export interface WalkRules {
  /** Folders directly under the root have the depth 0. */
  enters(name: string, depth: number): boolean;
  takes(name: string): boolean;
  onFolder?(path: string): void;
  /** Without it, a folder that cannot be listed fails the walk. */
  onUnreadable?(error: unknown): void;
}

/** The paths of the files below a folder, from that folder and with "/", depth first. Links are not entered. */
export async function walkFiles(root: string, rules: WalkRules): Promise<string[]> {
  const paths: string[] = [];
  const visit = async (prefix: string, depth: number) => {
    let entries: Dirent[] = [];
    try {
      entries = await readdir(join(root, prefix), { withFileTypes: true });
    } catch (error) {
      if (!rules.onUnreadable) throw error;
      rules.onUnreadable(error);
    }
    for (const entry of entries) {
      if (!entry.isDirectory()) {
        if (rules.takes(entry.name)) paths.push(prefix + entry.name);
      } else if (rules.enters(entry.name, depth)) {
        rules.onFolder?.(prefix + entry.name);
        await visit(`${prefix}${entry.name}/`, depth + 1);
      }
    }
  };
  await visit("", 0);
  return paths;
}

export function isHidden(name: string): boolean {
  return name.startsWith(".") || isHousekeepingFile(name);
}

/** The files with one of the endings, outside everything whose name begins with a dot. */
export function walkVisibleFiles(
  root: string,
  endings: readonly string[],
  onUnreadable?: WalkRules["onUnreadable"],
): Promise<string[]> {
  return walkFiles(root, {
    enters: (name) => !isHidden(name),
    takes: (name) => !isHidden(name) && hasEnding(name, endings),
    onUnreadable,
  });
}

export function hasEnding(name: string, endings: readonly string[]): boolean {
  return endings.some((ending) => name.toLowerCase().endsWith(ending));
}

export function relativePath(from: string, to: string): string {
  return withSlashes(relative(from, to));
}

/** Nothing for what is missing or cannot be examined. */
export function statOf(path: string): Promise<Stats | undefined> {
  return stat(path).catch(() => undefined);
}

/** Changes whenever the file does. */
export function fileSignature({ size, mtimeMs, ctimeMs, ino }: Stats): string {
  return `${size} ${mtimeMs} ${ctimeMs} ${ino}`;
}

/** True also for two spellings of one name, where the file system ignores letter case. */
export function isSameFile(left: string, right: string): boolean {
  // The file numbers of Windows don't fit a plain number.
  const [first, second] = [left, right].map((path) =>
    statSync(path, { bigint: true, throwIfNoEntry: false }),
  );
  if (!first || !second) return false;
  if (first.ino !== 0n && first.ino === second.ino && first.dev === second.dev) return true;
  // On Windows this comparison ignores letter case.
  return relative(left, right) === "";
}

export function unlessMissing<Result>(work: Promise<Result>): Promise<Result | undefined> {
  return work.catch((error) => {
    if (!isMissing(error)) throw error;
    return undefined;
  });
}

/** Lets writes run side by side, and fails only when none is running any more: a lock may be let go next. */
export async function allDone(writes: readonly unknown[]): Promise<void> {
  await Promise.allSettled(writes);
  await Promise.all(writes);
}

/** In whichever encoding it is: the user's own notes may come from an older editor. */
export async function readText(path: string): Promise<string> {
  return decodeText(await readFile(path));
}

export function readTextIfThere(path: string): Promise<string | undefined> {
  return unlessMissing(readText(path));
}

/** False when the file is there already; it is left as it is. */
export async function createUnlessThere(path: string, text: string): Promise<boolean> {
  try {
    await writeFile(path, text, { flag: "wx" });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

/** The first of "stem.ending", "stem-1.ending" … that the folder does not hold; nothing after 1,000 tries. */
export async function freeName(folder: string, stem: string, ending: string): Promise<string | undefined> {
  for (let number = 0; number < 1000; number++) {
    const name = `${stem}${number === 0 ? "" : `-${number}`}${ending}`;
    if (!(await exists(join(folder, name)))) return name;
  }
  return undefined;
}

export function sha256(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}

/** Whether a text can be the name of one file or folder, on this system and on the others. */
export function isValidName(name: string, platform = process.platform): boolean {
  if (name === "" || name === "." || name === ".." || /[\\/:*?"<>|\p{Cc}]/u.test(name)) return false;
  return platform !== "win32" || !/^(con|prn|aux|nul|com\d|lpt\d)(\.|$)|[. ]$/i.test(name);
}
