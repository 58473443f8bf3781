import { access } from "node:fs/promises";
import { homedir } from "node:os";
import { resolve } from "node:path";
import { lenient, text } from "../loop/inputSchema.ts";

/**
 * A file or folder, in its final form, so that whoever judges the call sees what it touches. With the folder from which a
 * relative one begins, the tool gets it whole.
 */
export const pathParameter = (description?: string, cwd?: string) =>
  lenient(text(description), {
    also: ["file_path", "filePath"],
    read: (written) => {
      if (typeof written !== "string") return written;
      // Models copy a path with the quotes that stood around it.
      const path = nativePath(written.trim().replace(/^(["'])(.*)\1$/s, "$2"));
      return cwd === undefined ? path : absolutePath(cwd, path);
    },
  });

/** The home folder as shells know it: models write it into the paths of any tool. */
const HOME = /^(~|%USERPROFILE%|\$HOME)(?=$|[/\\])/i;

export function absolutePath(cwd: string, path: string): string {
  return resolve(cwd, nativePath(path.replace(HOME, () => homedir())));
}

/** A folder that the user has moved or deleted must not come into being again with a part of its files. */
export async function requireWorkingFolder(cwd: string): Promise<void> {
  await access(cwd).catch(() => {
    throw new Error(`The working folder is gone: ${cwd} was moved, renamed or deleted`);
  });
}

/** The shell on Windows writes "/c/Users" where Windows has "C:\Users". */
function nativePath(path: string): string {
  const [, drive, rest] = process.platform === "win32" ? (/^\/([a-z])(\/.*)?$/i.exec(path) ?? []) : [];
  return drive ? `${drive.toUpperCase()}:${rest ?? "/"}` : path;
}
