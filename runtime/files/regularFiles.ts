import { constants, type FileHandle, open, stat } from "node:fs/promises";

/**
 * Opens a file for reading, and refuses a pipe or a device: reading one never ends, and takes one of the few threads
 * that all of the program's file work shares.
 */
export async function openRegularFile(path: string): Promise<FileHandle> {
  // Without O_NONBLOCK, opening a pipe would wait until somebody writes to it.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  const found = await file.stat().catch(() => undefined);
  // A folder is let through: reading it fails anyway, with the system's own error message.
  if (found?.isFile() || found?.isDirectory()) return file;
  await file.close();
  throw new Error(`${path} is no ordinary file`);
}

export async function readRegularFile(path: string): Promise<Buffer> {
  await using file = await openRegularFile(path);
  return await file.readFile();
}

/** For code that writes or copies by path: gives the path back, but throws if a pipe or a device lies there. */
export async function unlessSpecialFile(path: string): Promise<string> {
  const found = await stat(path).catch(() => undefined);
  if (found && !found.isFile() && !found.isDirectory()) throw new Error(`${path} is no ordinary file`);
  return path;
}
