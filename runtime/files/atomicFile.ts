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

/** Where a write through a backup keeps the old file; found again when a crash came in between. */
function backupPath(target: string): string {
  return `${target}.bak`;
}

/** A new name for every write, so that two writers or two processes never share one. */
function temporaryPath(target: string): string {
  // The target's own name may already be as long as names can be.
  return join(dirname(target), `${basename(target).slice(0, 60)}.${process.pid}.${randomUUID()}.tmp`);
}

/** The file system will not replace the target, or another program holds it. */
function mayNotReplace(error: unknown): boolean {
  const { code } = error as NodeJS.ErrnoException;
  return code === "EEXIST" || code === "EPERM";
}

/** Windows has the same words for a folder and for a file that is held. */
function refuseFolder(target: string): void {
  if (statSync(target, { throwIfNoEntry: false })?.isDirectory()) throw new Error(`${target} is a folder`);
}

/** Windows renames and replaces no file that is open, and virus scanners open each one that was just written. */
function isHeld(error: unknown): boolean {
  const { code = "" } = error as NodeJS.ErrnoException;
  return process.platform === "win32" && ["EPERM", "EACCES", "EBUSY"].includes(code);
}

/** Tries again for a second at most. */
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

/** Some network drives and synced folders know no permissions, or cannot tell when all is on the disk: then it goes without. */
function unlessUnknown(error: unknown): void {
  const { code = "" } = error as NodeJS.ErrnoException;
  if (!["EINVAL", "ENOTSUP", "ENOSYS", "EPERM"].includes(code)) throw error;
}

/** Makes what was created, renamed or removed in a folder outlast a power cut. */
export async function syncFolder(folder: string): Promise<void> {
  // Windows opens no folders; it keeps its names safe by itself.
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
  // A relative path has no parent above its first part.
  const path = resolve(folder);
  const first = await mkdir(path, { recursive: true });
  if (first === undefined) return;
  for (let made = path; made.length >= first.length; made = dirname(made)) await syncFolder(dirname(made));
}

export function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === "ENOENT";
}

/**
 * Where the new state of a file of the user's has to go, with the permissions to keep: a link goes on leading to it.
 * Refuses what may not be written, since to put another file in its place the folder's permissions would be enough.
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
      // `open` would take away the permissions that the process's mask forbids.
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
 * Replaces a file by a copy of another one, in the same way. Only the user may open the copy. It is made in
 * `workshop`, on the same disk, where a crash leaves what it had of it.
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
 * Brings back the file that a crash in the middle of a replacement left only as its backup. To be called when
 * the file is missing; true when there was one.
 */
export async function restoreBackup(target: string): Promise<boolean> {
  // Nearly always there is none, and the look costs less than the failure.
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
  // Another program may keep its own copy of the file under the usual name.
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

/** The same, finished before it returns: for small files whose writer cannot wait. */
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
      // The first failure is the one to report.
    }
    throw error;
  }
  try {
    rmSync(backup, { force: true });
  } catch {
    // A backup left behind does no harm.
  }
}
