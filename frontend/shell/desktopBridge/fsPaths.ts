import { composed } from "../../../shared/composed.ts";

/** A path split into its parts. The page doesn't know the host's system, so the path's form has to tell it. */
export interface ParsedPath {
  /** A drive, a network share or "/"; null for a relative path. */
  root: string | null;
  segments: string[];
  separator: "\\" | "/";
  caseInsensitive: boolean;
}

export function parsePath(value: string): ParsedPath {
  const text = value.trim().replaceAll("\\", "/");
  const windows = { separator: "\\", caseInsensitive: true } as const;
  const drive = /^([a-z]:)(?:\/|$)/i.exec(text);
  if (drive) return { root: `${drive[1]}\\`, segments: namesIn(text.slice(2)), ...windows };
  if (text.startsWith("//")) {
    const [server, share, ...segments] = namesIn(text);
    if (server && share) return { root: `\\\\${server}\\${share}`, segments, ...windows };
  }
  const root = text.startsWith("/") ? "/" : null;
  return { root, segments: namesIn(text), separator: "/", caseInsensitive: false };
}

function namesIn(text: string): string[] {
  return text.split("/").filter(Boolean);
}

export function rootsMatch(current: ParsedPath, workspace: ParsedPath): boolean {
  if (current.root === null || workspace.root === null) return current.root === workspace.root;
  return isSameName(current, workspace)(current.root, workspace.root);
}

/** Whether a path lies in a folder, or is that folder. */
export function isWorkspacePath(current: ParsedPath, workspace: ParsedPath): boolean {
  const isSame = isSameName(current, workspace);
  return (
    rootsMatch(current, workspace) &&
    workspace.segments.every((name, place) => isSame(name, current.segments[place]))
  );
}

function isSameName(a: ParsedPath, b: ParsedPath) {
  const fold = (name: string) => (a.caseInsensitive || b.caseInsensitive ? name.toLowerCase() : name);
  return (one: string, other = "") => fold(composed(one)) === fold(composed(other));
}

export function joinPath({ root, separator }: ParsedPath, segments: readonly string[]): string {
  const names = segments.join(separator);
  if (!root) return names;
  return root.endsWith(separator) || names === "" ? root + names : root + separator + names;
}

/** Gives the same text for different spellings of one path, for instance with "/" or "\". */
export function normalizedFsPath(path: string): string {
  const parsed = parsePath(path);
  const key = joinPath(parsed, parsed.segments);
  return parsed.caseInsensitive ? key.toLowerCase() : key;
}

export function sameFsPath(a: string, b: string): boolean {
  return composed(normalizedFsPath(a)) === composed(normalizedFsPath(b));
}

/** The folder that holds a path; a root holds itself. */
export function parentDirectoryOf(path: string): string {
  const parsed = parsePath(path);
  return joinPath(parsed, parsed.segments.slice(0, -1));
}
