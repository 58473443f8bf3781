import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";

const WAIT_MS = 5000;

/**
 * Runs `work` while no other process does so under the same lock file. The lock is a database's, because the
 * system drops it by itself when its holder dies.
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
