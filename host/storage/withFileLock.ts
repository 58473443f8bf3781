import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";

const WAIT_MS = 5000;
const SQLITE_BUSY = 5;

/**
 * Runs `work` while no other process holds the same lock file. That file is a database, because the system releases a
 * database's lock by itself when its holder dies.
 */
export function withFileLock<Result>(lockPath: string, work: () => Result): Result {
  mkdirSync(dirname(lockPath), { recursive: true });
  const lock = new DatabaseSync(lockPath, { timeout: WAIT_MS });
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return work();
  } finally {
    lock.close();
  }
}

/** Like `withFileLock`, but for long work: waits as long as another process holds the lock, and blocks nothing. */
export async function whileFileLocked<Result>(
  lockPath: string,
  work: () => Promise<Result>,
): Promise<Result> {
  mkdirSync(dirname(lockPath), { recursive: true });
  const lock = new DatabaseSync(lockPath);
  try {
    while (!tryToLock(lock)) await delay(100);
    return await work();
  } finally {
    lock.close();
  }
}

function tryToLock(lock: DatabaseSync): boolean {
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return true;
  } catch (error) {
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false;
    throw error;
  }
}
