import { access } from "node:fs/promises";
import { homedir } from "node:os";
import { resolve } from "node:path";
import { lenient, text } from "../loop/inputSchema.ts";

/**
 * A parameter for a file or folder. Its path is tidied up before the permission checks, so that they see exactly what
 * the tool will touch. With `cwd`, a relative path also becomes absolute.
 */
export const pathParameter = (description?: string, cwd?: string) =>
  lenient(text(description), {
    also: ["file_path", "filePath"],
    read: (written) => {
      if (typeof written !== "string") return written;
      // Models copy a path together with the quotes around it.
      const path = nativePath(written.trim().replace(/^(["'])(.*)\1$/s, "$2"));
      return cwd === undefined ? path : absolutePath(cwd, path);
    },
  });

/** Ways to write the home folder in a shell. Models use them in the paths of any tool. */
const HOME = /^(~|%USERPROFILE%|\$HOME)(?=$|[/\\])/i;

export function absolutePath(cwd: string, path: string): string {
  return resolve(cwd, nativePath(path.replace(HOME, () => homedir())));
}

/** Rejects if the working folder was moved or deleted. Else a tool would create it again, with part of its files. */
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
