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
  /** Whether to look into this folder. Folders directly under the root have the depth 0. */
  enters(name: string, depth: number): boolean;
  takes(name: string): boolean;
  onFolder?(path: string): void;
  /** Called for each folder that can't be listed. If it is missing, such a folder makes the whole walk fail. */
  onUnreadable?(error: unknown): void;
}

/**
 * Returns the paths of the files below a folder, relative to it and with "/" between the names. Links to other folders
 * are not followed.
 */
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

/** Returns the files with one of the endings. Hidden files and folders are left out. */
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

/** Undefined if the file is missing or can't be examined. */
export function statOf(path: string): Promise<Stats | undefined> {
  return stat(path).catch(() => undefined);
}

/** A text that is different whenever the file has changed. */
export function fileSignature({ size, mtimeMs, ctimeMs, ino }: Stats): string {
  return `${size} ${mtimeMs} ${ctimeMs} ${ino}`;
}

/** Whether two paths lead to the same file. Their letter case may differ where the file system ignores it. */
export function isSameFile(left: string, right: string): boolean {
  // The file numbers of Windows are too large for plain numbers, hence `bigint`.
  const [first, second] = [left, right].map((path) =>
    statSync(path, { bigint: true, throwIfNoEntry: false }),
  );
  if (!first || !second) return false;
  if (first.ino !== 0n && first.ino === second.ino && first.dev === second.dev) return true;
  // Where the file system gives files no numbers, only their paths can be compared. On Windows, `relative` ignores
  // letter case.
  return relative(left, right) === "";
}

export function unlessMissing<Result>(work: Promise<Result>): Promise<Result | undefined> {
  return work.catch((error) => {
    if (!isMissing(error)) throw error;
    return undefined;
  });
}

/**
 * Waits until all writes have ended, and fails only then. The caller may release a lock next, and no write may go on
 * after that.
 */
export async function allDone(writes: readonly unknown[]): Promise<void> {
  await Promise.allSettled(writes);
  await Promise.all(writes);
}

/** Recognises the text's encoding, because the user's own notes may come from an older editor. */
export async function readText(path: string): Promise<string> {
  return decodeText(await readFile(path));
}

export function readTextIfThere(path: string): Promise<string | undefined> {
  return unlessMissing(readText(path));
}

/** Returns false if the file exists already, which then stays as it is. */
export async function createUnlessThere(path: string, text: string): Promise<boolean> {
  try {
    await writeFile(path, text, { flag: "wx" });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EEXIST") return false;
    throw error;
  }
}

/**
 * Returns the first of the names "stem.ending", "stem-1.ending" and so on that is free in the folder; undefined after
 * 1,000 tries.
 */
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

/**
 * Whether a text can be the name of a file or folder. Characters that one system forbids are refused on all of them;
 * names such as "con" only on Windows.
 */
export function isValidName(name: string, platform = process.platform): boolean {
  if (name === "" || name === "." || name === ".." || /[\\/:*?"<>|\p{Cc}]/u.test(name)) return false;
  return platform !== "win32" || !/^(con|prn|aux|nul|com\d|lpt\d)(\.|$)|[. ]$/i.test(name);
}
