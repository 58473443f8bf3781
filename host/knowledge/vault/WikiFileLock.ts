import { createHash, randomUUID } from "node:crypto";
import { mkdir, readFile, rm, utimes } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { Failure } from "../../../shared/failures/Failure.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { KeyedQueues } from "../../storage/KeyedQueues.ts";
import { createUnlessThere, statOf } from "../common/files.ts";

// Code that needs several of these locks must take them in the order in which they stand here. Otherwise two writers
// could wait for each other for ever.
export const MIGRATION_LOCK = "__migration__";
export const VAULT_LOCK = "__vault__";
export const MANIFEST_LOCK = "__manifest__";
export const BOOKKEEPING_LOCK = "__bookkeeping__";

const POLL_MS = 100;
/** How often the holder of a lock updates the time of its lock file, which shows that it is still at work. */
const SIGN_MS = 1000;
/**
 * If the time of a lock file is older than this, its holder counts as crashed, even if another process has its process
 * id now.
 */
const SILENCE_MS = 5000;

interface Holder {
  modifiedMs: number;
  size: number;
  token: unknown;
  pid: unknown;
}

/**
 * Lets only one writer at a time change a knowledge base, whether in this process or in others. Code that holds a lock
 * must not ask for it again, since it would wait for itself.
 */
export class WikiFileLock {
  readonly #folder: string;
  /** Writers of this process wait in line for a lock. If fifty of them polled its file, some would run out of time. */
  readonly #queues = new KeyedQueues();

  constructor(folder: string) {
    this.#folder = folder;
  }

  run<Result>(key: string, operation: () => Promise<Result>, waitMs = 10_000): Promise<Result> {
    return this.#queues.run(key, async () => {
      await mkdir(this.#folder, { recursive: true });
      const path = join(this.#folder, `${createHash("sha1").update(key).digest("hex")}.lock`);
      const token = randomUUID();
      const deadline = Date.now() + waitMs;
      while (!(await this.#acquire(path, key, token))) {
        if (Date.now() > deadline) throw new Failure("knowledge.busy", { key });
        await delay(POLL_MS);
      }
      const signs = setInterval(() => {
        const now = new Date();
        utimes(path, now, now).catch(() => {});
      }, SIGN_MS);
      try {
        return await operation();
      } finally {
        clearInterval(signs);
        // If this process was suspended for a while, another one may have taken the lock over. That one's lock file
        // must stay.
        if ((await holderOf(path))?.token === token) await remove(path);
      }
    });
  }

  async #acquire(path: string, key: string, token: string): Promise<boolean> {
    const owner = `${JSON.stringify({ key, token, pid: process.pid, startedAt: new Date().toISOString() })}\n`;
    if (await createUnlessThere(path, owner)) return true;
    const holder = await holderOf(path);
    if (!holder || !isAbandoned(holder)) return false;
    // Since the first look, another writer may have replaced the abandoned lock file by his own, which must stay.
    if (JSON.stringify(await holderOf(path)) !== JSON.stringify(holder)) return false;
    await remove(path);
    return createUnlessThere(path, owner);
  }
}

/** Whether the holder has crashed. If its process no longer exists, nobody has to wait until `SILENCE_MS` is over. */
function isAbandoned({ modifiedMs, pid }: Holder): boolean {
  return Date.now() - modifiedMs > SILENCE_MS || (typeof pid === "number" && hasEnded(pid));
}

async function holderOf(path: string): Promise<Holder | undefined> {
  const stats = await statOf(path);
  if (!stats) return undefined;
  const owner: unknown = await readFile(path, "utf8")
    .then(JSON.parse)
    .catch(() => undefined);
  const { token, pid } = recordOf(owner);
  return { modifiedMs: stats.mtimeMs, size: stats.size, token, pid };
}

function hasEnded(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ESRCH";
  }
}

function remove(path: string): Promise<void> {
  return rm(path, { force: true }).catch(() => {});
}
