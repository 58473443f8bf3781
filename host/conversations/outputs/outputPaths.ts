import { homedir } from "node:os";
import { join } from "node:path";

/** The folder, among a conversation's outputs, of the pictures that tools have returned. */
export const TOOL_PICTURES = "pictures";

/** The file that a message means with a path beginning with "~". */
export function expandHome(path: string): string {
  return /^~([\\/]|$)/.test(path) ? join(homedir(), path.slice(1)) : path;
}

/** The form in which the outputs manifest names files. */
export function normalizePath(path: string): string {
  return path.replaceAll("\\", "/").replace(/\/+$/, "");
}

/** Name of the folder for a file's copy. Stored paths depend on it; two files can have the same one. */
export function pathHash(normalizedPath: string): string {
  let hash = 5381;
  for (let index = 0; index < normalizedPath.length; index++) {
    hash = (hash * 33 + normalizedPath.charCodeAt(index)) | 0;
  }
  const text = Math.abs(hash).toString(36) + normalizedPath.length.toString(36);
  return text.slice(0, 16).padEnd(8, "0");
}
