import { randomUUID } from "node:crypto";
import {
  closeSync,
  existsSync,
  fsyncSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { access, chmod, constants, copyFile, mkdir, open, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { findRealPath } from "./findRealPath.ts";

/** Another program keeps the file from being replaced, as Excel does on Windows with each file that it shows. */
export class FileInUseError extends Error {
  override readonly name = "FileInUseError";

  constructor(path: string, cause: unknown) {
    super(`${basename(path)} cannot be changed while another program has it open`, { cause });
  }
}

const MOST_TRIES = 10;
const PAUSE_MS = 20;

/** The old file has this name while a new one takes its place. After a crash, `restoreBackup` finds it there. */
function backupPath(target: string): string {
  return `${target}.bak`;
}

/** A new name for every write, so that two writers or two processes never share one. */
function temporaryPath(target: string): string {
  // Shortened, because the target's own name may already be as long as the file system allows.
  return join(dirname(target), `${basename(target).slice(0, 60)}.${process.pid}.${randomUUID()}.tmp`);
}

/** Whether a rename failed because the file system replaces no files, or another program has the target open. */
function mayNotReplace(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === "EEXIST" || code === "EPERM";
}

/** Gives a clear error if the target is a folder: Windows reports that like a file that another program has open. */
function refuseFolder(target: string): void {
  if (statSync(target, { throwIfNoEntry: false })?.isDirectory()) throw new Error(`${target} is a folder`);
}

/**
 * Whether Windows refuses because another program has the file open. That is common: virus scanners open every file
 * that was just written.
 */
function isHeld(error: unknown): boolean {
  const { code = "" } = error as NodeJS.ErrnoException;
  return process.platform === "win32" && ["EPERM", "EACCES", "EBUSY"].includes(code);
}

/** Repeats the work for up to a second, for as long as another program has the file open on Windows. */
export async function whenFree<Result>(work: () => Promise<Result>): Promise<Result> {
  for (let tries = 1; ; tries++) {
    try {
      return await work();
    } catch (error) {
      if (!isHeld(error) || tries === MOST_TRIES) throw error;
      await delay(PAUSE_MS * tries);
    }
  }
}

export const renameWhenFree = (from: string, to: string) => whenFree(() => rename(from, to));

export function whenFreeSync<Result>(work: () => Result): Result {
  for (let tries = 1; ; tries++) {
    try {
      return work();
    } catch (error) {
      if (!isHeld(error) || tries === MOST_TRIES) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSE_MS * tries);
    }
  }
}

/**
 * Ignores the errors of network drives and synced folders that support no permissions or no `sync`, so that the file is
 * written all the same.
 */
function unlessUnknown(error: unknown): void {
  const { code = "" } = error as NodeJS.ErrnoException;
  if (!["EINVAL", "ENOTSUP", "ENOSYS", "EPERM"].includes(code)) throw error;
}

/** Makes what was created, renamed or removed in a folder outlast a power cut. */
export async function syncFolder(folder: string): Promise<void> {
  // Windows can't open a folder to sync it, and secures the folder's entries by itself.
  if (process.platform === "win32") return;
  const handle = await open(folder);
  try {
    await handle.sync().catch(unlessUnknown);
  } finally {
    await handle.close();
  }
}

/** Creates a folder with its missing parents. */
export async function makeFolder(folder: string): Promise<void> {
  // Absolute, because the loop below also syncs the parents, and a relative path does not show them all.
  const path = resolve(folder);
  const first = await mkdir(path, { recursive: true });
  if (first === undefined) return;
  for (let made = path; made.length >= first.length; made = dirname(made)) await syncFolder(dirname(made));
}

export function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === "ENOENT";
}

/**
 * Where to write a user's file, and the permissions that the new file must keep. Follows links, so that they stay
 * links. Rejects if the file is write-protected: replacing it would only need permission for its folder.
 */
export async function findWritableFile(file: string): Promise<{ target: string; mode: number }> {
  const target = await findRealPath(file);
  const found = await stat(target);
  if (!found.isFile()) throw new Error(`${file} is no ordinary file`);
  await access(target, constants.W_OK);
  return { target, mode: found.mode };
}

/**
 * Replaces a file as a whole: a reader, or the next start after a crash, finds the old text or the new one.
 * `mode` holds for the new file.
 */
export async function replaceFile(target: string, text: string | Uint8Array, mode?: number): Promise<void> {
  await replaceBy(target, temporaryPath(target), async (temporary) => {
    const file = await open(temporary, "wx", mode);
    try {
      // The process's umask may have removed some of the permissions that `open` was given.
      if (mode !== undefined) await file.chmod(mode).catch(unlessUnknown);
      await file.writeFile(text);
      // Without this a power cut can leave the new name with an empty file.
      await file.sync().catch(unlessUnknown);
    } finally {
      await file.close();
    }
  });
}

/**
 * Replaces a file by a copy of another one, as a whole like `replaceFile`. Only the user may open the copy. It is first
 * written in `workshop`, on the same disk; a crash may leave an unfinished copy there.
 */
export async function replaceByCopy(
  target: string,
  source: string,
  workshop = dirname(target),
): Promise<void> {
  const unfinished = temporaryPath(join(workshop, basename(target)));
  await replaceBy(target, unfinished, async (temporary) => {
    // Where the file system can share the bytes between both files, even a large one costs nothing.
    await copyFile(source, temporary, constants.COPYFILE_FICLONE);
    await chmod(temporary, 0o600).catch(unlessUnknown);
    const file = await open(temporary, "r+");
    try {
      await file.sync().catch(unlessUnknown);
    } finally {
      await file.close();
    }
  });
}

async function replaceBy(
  target: string,
  temporary: string,
  fill: (temporary: string) => Promise<void>,
): Promise<void> {
  const folder = dirname(target);
  await makeFolder(folder);
  try {
    await fill(temporary);
    await putInPlace(temporary, target);
    await syncFolder(folder);
  } finally {
    await rm(temporary, { force: true }).catch(() => {});
  }
}

async function putInPlace(temporary: string, target: string): Promise<void> {
  try {
    await renameWhenFree(temporary, target).catch((error) => {
      if (!mayNotReplace(error)) throw error;
      refuseFolder(target);
      return replaceThroughBackup(temporary, target);
    });
  } catch (error) {
    throw isHeld(error) ? new FileInUseError(target, error) : error;
  }
}

/**
 * Brings back the old file after a crash in the middle of a replacement. Call it when the file is missing. True if
 * there was a backup.
 */
export async function restoreBackup(target: string): Promise<boolean> {
  // Nearly always there is no backup, and `existsSync` costs less than a rename that fails.
  if (!existsSync(backupPath(target))) return false;
  try {
    await rename(backupPath(target), target);
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

export function restoreBackupSync(target: string): boolean {
  try {
    renameSync(backupPath(target), target);
    return true;
  } catch (error) {
    if (isMissing(error)) return false;
    throw error;
  }
}

async function replaceThroughBackup(temporary: string, target: string): Promise<void> {
  // A file with the backup's usual name may belong to another program, so don't overwrite it.
  const backup = existsSync(backupPath(target)) ? temporaryPath(target) : backupPath(target);
  await rename(target, backup).catch((error) => {
    if (!isMissing(error)) throw error;
  });
  try {
    await rename(temporary, target);
  } catch (error) {
    await rename(backup, target).catch(() => {});
    throw error;
  }
  await rm(backup, { force: true }).catch(() => {});
}

/** Like `replaceFile`, but synchronous: for small files whose writer cannot wait. */
export function replaceFileSync(target: string, text: string, mode?: number): void {
  mkdirSync(dirname(target), { recursive: true });
  const temporary = temporaryPath(target);
  try {
    const file = openSync(temporary, "wx", mode);
    try {
      writeFileSync(file, text);
      try {
        fsyncSync(file);
      } catch (error) {
        unlessUnknown(error);
      }
    } finally {
      closeSync(file);
    }
    try {
      whenFreeSync(() => renameSync(temporary, target));
    } catch (error) {
      if (!mayNotReplace(error)) throw error;
      refuseFolder(target);
      replaceThroughBackupSync(temporary, target);
    }
  } finally {
    rmSync(temporary, { force: true });
  }
}

function replaceThroughBackupSync(temporary: string, target: string): void {
  const backup = backupPath(target);
  rmSync(backup, { force: true });
  try {
    renameSync(target, backup);
  } catch (error) {
    if (!isMissing(error)) throw error;
  }
  try {
    renameSync(temporary, target);
  } catch (error) {
    try {
      renameSync(backup, target);
    } catch {
      // If the old file cannot be put back, the first error is still the one to report.
    }
    throw error;
  }
  try {
    rmSync(backup, { force: true });
  } catch {
    // If the backup cannot be deleted, it does no harm.
  }
}
