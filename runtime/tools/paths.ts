import { access } from "node:fs/promises";
import { homedir } from "node:os";
import { resolve } from "node:path";

const PATH_NAMES = ["path", "file_path", "filePath"];

/** The path in a tool's input, under whichever name the model gave it. */
export function pathIn(input: Record<string, unknown>): string | undefined {
  return PATH_NAMES.map((name) => input[name]).find(
    (value): value is string => typeof value === "string" && value.trim() !== "",
  );
}

/** Gives a file tool's path its one name and its final form, so that whoever judges the call sees what it touches. */
export function withOnePath(input: Record<string, unknown>): Record<string, unknown> {
  const path = pathIn(input);
  const rest = Object.entries(input).filter(([name]) => !PATH_NAMES.includes(name));
  return { ...(path !== undefined && { path: nativePath(path.trim()) }), ...Object.fromEntries(rest) };
}

export function absolutePath(cwd: string, path: string): string {
  const inHome = /^~(?=$|[/\\])/.test(path);
  return resolve(cwd, inHome ? homedir() + path.slice(1) : nativePath(path));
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
