import { isAbsolute, join, relative, sep } from "node:path";
import type { TextChange } from "../../shared/bridge.ts";

/** A folder of the user's that has come from another computer or account, and where it lies now. */
export interface MovedFolder {
  from: string;
  to: string;
}

// Of the process: each place that reads what the program has stored asks for it.
let folders: readonly MovedFolder[] = [];
let changes: { pattern: RegExp; replacement: string }[] = [];

/** Nothing below `from` may exist any more, and none may lie around its `to`. */
export function setMovedFolders(moved: readonly MovedFolder[]): void {
  // The inner ones first: they may have gone elsewhere than what lies around them.
  folders = moved.toSorted((one, other) => other.from.length - one.from.length);
  changes = movedFolderChanges().map(({ pattern, flags, replacement }) => ({
    pattern: new RegExp(pattern, flags),
    replacement,
  }));
}

/**
 * What the program has stored, with the paths of today. For the text of a JSON file, or a line of one: paths also stand in
 * the middle of messages, of commands and of results.
 */
export function withMovedFolders(text: string): string {
  return changes.reduce((read, { pattern, replacement }) => read.replace(pattern, replacement), text);
}

/** For what is kept under a name that is made of its path: the paths that this one had before. */
export function formerPathsOf(path: string): string[] {
  return folders.flatMap(({ from, to }) => {
    const way = relative(to, path);
    return way === ".." || way.startsWith(`..${sep}`) || isAbsolute(way) ? [] : [join(from, way)];
  });
}

/** The same for who has no access to this module. */
export function movedFolderChanges(): TextChange[] {
  return folders.flatMap(({ from, to }) => {
    if (!/^[a-z]:/i.test(from)) return [changeOf(from, to, "gu")];
    const inShell = [from, to].map((path) => path.replace(/^([a-z]):/i, "/$1")) as [string, string];
    return [
      // The keys of skills are in small letters.
      changeOf(from.toLowerCase(), to.toLowerCase(), "gu"),
      changeOf(from, to, "giu"),
      changeOf(...inShell, "giu"),
    ];
  });
}

/** In JSON a backslash is two, and four in JSON within JSON. The first one found says how the others are written. */
const SEPARATOR = /(\\+|\/)/u.source;
/** The path may be the first word of a line. */
const START = /(?:(?<![\p{L}\p{N}._-])|(?<=\\[nrt]))/u.source;
const END = /(?=[\\/"'`<>|)\],;:，。；：、）】」”]|$)/u.source;

function changeOf(from: string, to: string, flags: string): TextChange {
  const [first = "", ...others] = from
    .split(/[\\/]/)
    .map((part) => part.replace(/[.*+?^${}()|[\]\\]/g, "\\$&"));
  const pattern = START + first + SEPARATOR + others.join("\\1") + END;
  return { pattern, flags, replacement: to.replaceAll("$", "$$$$").replaceAll(/[\\/]/g, "$1") };
}
