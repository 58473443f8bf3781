import * as files from "../../../shared/api/files.ts";
import { apiHeaders, callRoute, getApiBase } from "../api/localApi.ts";
import { realtimeClient } from "../api/RealtimeClient.ts";
import { fromBase64, toBase64 } from "../base64.ts";
import { isWorkspacePath, parsePath } from "./fsPaths.ts";

export interface DirectoryEntry {
  name: string;
  path: string;
  /** True also for a link that leads to a folder. */
  isDirectory: boolean;
  isLink?: boolean;
}

interface RecursiveOption {
  recursive?: boolean;
}

export async function exists(path: string): Promise<boolean> {
  return (await callRoute(files.exists, { path })).exists;
}

export async function mkdir(path: string, { recursive }: RecursiveOption = {}): Promise<void> {
  await callRoute(files.makeDirectory, { path, recursive });
}

/** A missing path is no failure. */
export async function remove(path: string, { recursive }: RecursiveOption = {}): Promise<void> {
  await callRoute(files.removePath, { path, recursive });
}

export async function rename(from: string, to: string): Promise<void> {
  await callRoute(files.renamePath, { from, to });
}

export async function copyFile(from: string, to: string): Promise<void> {
  await callRoute(files.copyFile, { from, to });
}

export async function readDir(path: string): Promise<DirectoryEntry[]> {
  return (await readDirectoryPage(path)).entries;
}

export async function readDirectoryPage(
  path: string,
  limit?: number,
): Promise<{ entries: DirectoryEntry[]; total: number; truncated: boolean }> {
  const { entries, total, truncated } = await callRoute(files.readDir, { path, limit });
  const named = entries.map(({ name, path, isDir, isLink }) => ({ name, path, isDirectory: isDir, isLink }));
  return { entries: named, total, truncated };
}

export function stat(path: string): Promise<files.FileStatInfo> {
  return callRoute(files.stat, { path });
}

/** Tells about a link itself, not about what it leads to. */
export function lstat(path: string): Promise<files.FileStatInfo> {
  return callRoute(files.lstat, { path });
}

export async function readTextFile(path: string): Promise<string> {
  return (await callRoute(files.readTextFile, { path })).content;
}

export function readTextFilePreview(path: string, maxBytes?: number): Promise<files.TextFilePreview> {
  return callRoute(files.readTextPreview, { path, maxBytes });
}

export async function writeTextFile(path: string, content: string): Promise<void> {
  await callRoute(files.writeTextFile, { path, content });
}

export async function appendTextFile(path: string, content: string): Promise<void> {
  await callRoute(files.appendTextFile, { path, content });
}

export async function readFile(path: string): Promise<Uint8Array<ArrayBuffer>> {
  return fromBase64(await readFileBase64(path));
}

/** The file's content as base64, for callers that pass it on in that form. */
export async function readFileBase64(path: string): Promise<string> {
  return (await callRoute(files.readFileBytes, { path })).base64;
}

/** Reads a file of any size. `readFile` puts the content into a JSON answer, and a film is too large for that. */
export async function fetchFile(path: string): Promise<Blob> {
  const address = `${getApiBase()}/fs/preview?${new URLSearchParams({ path })}`;
  const answer = await fetch(address, { headers: apiHeaders() });
  if (!answer.ok) throw new Error(await answer.text());
  return answer.blob();
}

export async function writeFile(path: string, bytes: Uint8Array): Promise<void> {
  await callRoute(files.writeFileBytes, { path, base64: toBase64(bytes) });
}

/** Has the host keep a copy of a file that is about to be overwritten. */
export async function keepFormerFile(path: string): Promise<void> {
  await callRoute(files.keepFormerFile, { path });
}

/** Calls back when something changes at or below the path. Returns the function that ends the watch. */
export async function watch(
  path: string,
  callback: (event: files.FileChangeEvent) => void,
): Promise<() => Promise<void>> {
  await callRoute(files.watchPath, { path });
  const watched = parsePath(path);
  const unsubscribe = realtimeClient.on<files.FileChangeEvent>("fs:change", (event) => {
    const changed = event.paths.length > 0 ? event.paths : [event.path];
    const paths = changed.filter((inside) => isWorkspacePath(parsePath(inside), watched));
    if (paths[0] !== undefined) callback({ ...event, path: paths[0], paths });
  });
  return async () => {
    unsubscribe();
    await callRoute(files.unwatchPath, { path });
  };
}
