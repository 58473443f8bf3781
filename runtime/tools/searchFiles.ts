import { closeSync, openSync, readdirSync, readFileSync, readSync, realpathSync, statSync } from "node:fs";
import { basename, join, matchesGlob } from "node:path";
import { entryKindSync } from "../files/entryKind.ts";
import { beginsLikeText, textIn } from "./textFiles.ts";

export type Search = FindSearch | GrepSearch;

interface FindSearch {
  kind: "find";
  root: string;
  glob: string;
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

interface Entry {
  name: string;
  /** Where it lies. On Linux a name can be in any encoding, and is then found by its bytes alone. */
  file: string | Buffer;
  isFolder: boolean;
}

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

function* find({ root, glob }: FindSearch): Generator<string> {
  if (!statSync(root).isDirectory()) throw new Error(`${root} is no folder`);
  for (const { path, isFolder } of walk(root, namesHidden(glob))) {
    if (fits(path, glob)) yield isFolder ? `${path}/` : path;
  }
}

function* grep({ root, pattern, ignoreCase, glob, closedFiles }: GrepSearch): Generator<string> {
  const expression = new RegExp(pattern, ignoreCase ? "i" : "");
  const isFile = statSync(root).isFile();
  const files = isFile ? [{ path: "", file: root, isFolder: false }] : walk(root, namesHidden(glob));
  for (const { path, file, isFolder } of files) {
    if (isFolder || (glob && !isFile && !fits(path, glob))) continue;
    const lines = readText(file)?.split(/\r?\n/) ?? [];
    let isOpen = false;
    for (const [index, line] of lines.entries()) {
      const match = expression.exec(line);
      // Where a file really lies takes a while to find out: only for those that have something to tell.
      isOpen ||= match !== null && !closedFiles?.test(realPathOf(file).replaceAll("\\", "/"));
      if (match && !isOpen) break;
      if (match) yield `${path || basename(root)}:${index + 1}: ${around(line, match.index)}`;
    }
  }
}

/** All below `root` in order, their paths with "/" on every system. What cannot be read is passed over. */
function* walk(
  folder: string | Buffer,
  hidden: boolean,
  place = "",
): Generator<Omit<Entry, "name"> & { path: string }> {
  for (const { name, file, isFolder } of entriesOf(folder)) {
    if (SKIPPED_FOLDERS.has(name) || (name.startsWith(".") && !hidden)) continue;
    const path = place + name;
    yield { path, file, isFolder };
    if (isFolder) yield* walk(file, hidden, `${path}/`);
  }
}

function entriesOf(folder: string | Buffer): Entry[] {
  try {
    return listed(folder).sort((a, b) => (a.name < b.name ? -1 : 1));
  } catch {
    return [];
  }
}

function listed(folder: string | Buffer): Entry[] {
  const entries = readdirSync(folder, { withFileTypes: true });
  if (typeof folder === "string" && !entries.some(({ name }) => name.includes("\ufffd"))) {
    return entries.map((entry) => ({
      name: entry.name,
      file: join(folder, entry.name),
      isFolder: entryKindSync(entry).isDirectory(),
    }));
  }
  return readdirSync(folder, { withFileTypes: true, encoding: "buffer" }).map((entry) => ({
    name: String(entry.name),
    file: Buffer.concat([Buffer.from(folder), Buffer.from("/"), entry.name]),
    isFolder: entry.isDirectory(),
  }));
}

function realPathOf(file: string | Buffer): string {
  return typeof file === "string" ? realpathSync(file) : realpathSync.native(file);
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
function readText(file: string | Buffer): string | undefined {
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
