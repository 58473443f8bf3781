import { homedir } from "node:os";
import { join } from "node:path";

/** The folder, among a conversation's outputs, of the pictures that tools have returned. */
export const TOOL_PICTURES = "pictures";

/** Replaces a leading "~" by the user's home folder. */
export function expandHome(path: string): string {
  return /^~([\\/]|$)/.test(path) ? join(homedir(), path.slice(1)) : path;
}

/** The form in which the outputs manifest stores paths: with "/", and none at the end. */
export function normalizePath(path: string): string {
  return path.replaceAll("\\", "/").replace(/\/+$/, "");
}

/**
 * Names the folder for a file's copy. Two files can have the same hash. The function must stay as it is: conversations
 * on disk have folders with these names.
 */
export function pathHash(normalizedPath: string): string {
  let hash = 5381;
  for (let index = 0; index < normalizedPath.length; index++) {
    hash = (hash * 33 + normalizedPath.charCodeAt(index)) | 0;
  }
  const text = Math.abs(hash).toString(36) + normalizedPath.length.toString(36);
  return text.slice(0, 16).padEnd(8, "0");
}
