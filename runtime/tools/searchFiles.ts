import { closeSync, openSync, readdirSync, readFileSync, readSync, realpathSync, statSync } from "node:fs";
import { basename, join, matchesGlob, relative } from "node:path";
import { entryKindSync } from "../files/entryKind.ts";
import { beginsLikeText, textIn } from "./textFiles.ts";

export type Search = FindSearch | GrepSearch;

interface FindSearch {
  kind: "find";
  root: string;
  glob: string;
  closedFiles: RegExp | undefined;
  limit: number;
}

interface GrepSearch {
  kind: "grep";
  /** A folder or a single file. */
  root: string;
  pattern: string;
  ignoreCase: boolean;
  /** Only files whose names fit. */
  glob: string | undefined;
  closedFiles: RegExp | undefined;
  limit: number;
}

export interface SearchResult {
  lines: string[];
  /** There is more than the limit allows. */
  hasMore: boolean;
}

const SKIPPED_FOLDERS = new Set(["node_modules", ".git"]);
const LARGEST_TEXT = 100 * 2 ** 20;
const LONGEST_LINE = 500;
const START_SIZE = 8_192;

/** Blocks until it is done: it runs in a thread of its own. */
export function searchFiles(search: Search): SearchResult {
  const found = search.kind === "find" ? find(search) : grep(search);
  const lines: string[] = [];
  for (const line of found) {
    if (lines.length === search.limit) return { lines, hasMore: true };
    lines.push(line);
  }
  return { lines, hasMore: false };
}

function* find({ root, glob, closedFiles }: FindSearch): Generator<string> {
  if (!statSync(root).isDirectory()) throw new Error(`${root} is no folder`);
  for (const { path, isFolder } of walk(root, namesHidden(glob))) {
    if (fits(path, glob) && !isClosed(join(root, path), closedFiles)) yield isFolder ? `${path}/` : path;
  }
}

function* grep({ root, pattern, ignoreCase, glob, closedFiles }: GrepSearch): Generator<string> {
  const expression = new RegExp(pattern, ignoreCase ? "i" : "");
  const isFile = statSync(root).isFile();
  const files = isFile ? [{ path: "", isFolder: false }] : walk(root, namesHidden(glob));
  for (const { path, isFolder } of files) {
    if (isFolder || (glob && !isFile && !fits(path, glob))) continue;
    const file = join(root, path);
    const lines = readText(file)?.split(/\r?\n/) ?? [];
    let isOpen = false;
    for (const [index, line] of lines.entries()) {
      const match = expression.exec(line);
      // Where a file really lies takes a while to find out: only for those that have something to tell.
      isOpen ||= match !== null && !isClosed(file, closedFiles);
      if (match && !isOpen) break;
      if (match) yield `${path || basename(root)}:${index + 1}: ${around(line, match.index)}`;
    }
  }
}

/** Paths below `root`, with "/" on every system, in order. What cannot be read is passed over. */
function* walk(root: string, hidden: boolean, folder = root): Generator<{ path: string; isFolder: boolean }> {
  for (const entry of entriesOf(folder)) {
    if (SKIPPED_FOLDERS.has(entry.name) || (entry.name.startsWith(".") && !hidden)) continue;
    const full = join(folder, entry.name);
    const isFolder = entryKindSync(entry).isDirectory();
    yield { path: relative(root, full).replaceAll("\\", "/"), isFolder };
    if (isFolder) yield* walk(root, hidden, full);
  }
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true }).sort((a, b) => (a.name < b.name ? -1 : 1));
  } catch {
    return [];
  }
}

function isClosed(file: string, closedFiles: RegExp | undefined): boolean {
  if (!closedFiles) return false;
  try {
    return closedFiles.test(realpathSync(file).replaceAll("\\", "/"));
  } catch {
    // It leads nowhere, or has gone meanwhile.
    return false;
  }
}

/** A glob without a slash speaks of names, wherever they are. Nobody means "*.pdf" to leave out "A.PDF". */
function fits(path: string, glob: string): boolean {
  return matchesGlob((glob.includes("/") ? path : basename(path)).toLowerCase(), glob.toLowerCase());
}

/** Hidden files hold settings and secrets; they are searched only when asked for. */
function namesHidden(glob: string | undefined): boolean {
  return /(^|[/{,])\.[^./]/.test(glob ?? "");
}

/** Nothing for what is no text. */
function readText(file: string): string | undefined {
  try {
    const found = statSync(file);
    // To read a pipe could take for ever.
    if (!found.isFile() || found.size > LARGEST_TEXT) return undefined;
    const descriptor = openSync(file, "r");
    try {
      // Films and programs need not be read whole.
      const start = Buffer.alloc(Math.min(found.size, START_SIZE));
      readSync(descriptor, start);
      return beginsLikeText(start) ? textIn(Buffer.concat([start, readFileSync(descriptor)])) : undefined;
    } finally {
      closeSync(descriptor);
    }
  } catch {
    return undefined;
  }
}

function around(line: string, position: number): string {
  if (line.length <= LONGEST_LINE) return line;
  const start = Math.max(0, position - LONGEST_LINE / 2);
  return `…${line.slice(start, start + LONGEST_LINE)}…`;
}
