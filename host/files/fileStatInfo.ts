/*
 * Turns Node's file stats into plain data for the API, with times as ISO texts; `isSymlink` can be
 * true only for stats from `lstat`.
 */
import type { Stats } from "node:fs";
import type { FileStatInfo } from "../../shared/api/files.ts";

export function fileStatInfo(info: Stats): FileStatInfo {
  return {
    size: info.size,
    isDir: info.isDirectory(),
    isFile: info.isFile(),
    isSymlink: info.isSymbolicLink(),
    mtime: info.mtime.toISOString(),
    atime: info.atime.toISOString(),
    birthtime: info.birthtime.toISOString(),
    mode: info.mode,
  };
}
