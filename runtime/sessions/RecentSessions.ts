import { existsSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { SessionStore } from "./SessionStore.ts";

/** Counted in bytes of the session files. In memory, a session takes up to twice as much. */
const MAX_KEPT_SIZE = 64 * 2 ** 20;
const KEPT_FOR_MS = 600_000;

interface KeptSession {
  store: SessionStore;
  forgetting: NodeJS.Timeout;
}

/** Opens sessions, and keeps the latest in memory: to read a long one for every message would hold up the program. */
export class RecentSessions {
  /** The key is the session's file. The latest session is at the end. */
  readonly #kept = new Map<string, KeptSession>();

  /**
   * Continues the newest session in `folder`, or starts a first one there. The session works in `cwd` from now on, even
   * if it began in another folder.
   */
  async continueLatest(cwd: string, folder: string): Promise<SessionStore> {
    const file = await newestSession(folder);
    const store = file ? await this.#goOn(file, cwd) : SessionStore.create(cwd, folder);
    this.#keep(store);
    return store;
  }

  async #goOn(file: string, cwd: string): Promise<SessionStore> {
    const kept = this.#take(file);
    return kept && (await kept.resume(cwd)) ? kept : SessionStore.open(file, cwd);
  }

  #take(file: string): SessionStore | undefined {
    const kept = this.#kept.get(file);
    clearTimeout(kept?.forgetting);
    this.#kept.delete(file);
    return kept?.store;
  }

  #keep(store: SessionStore): void {
    const { file } = store;
    if (!file) return;
    const forgetting = setTimeout(() => this.#take(file), KEPT_FOR_MS).unref();
    this.#kept.set(file, { store, forgetting });
    let size = 0;
    for (const [each, kept] of [...this.#kept].reverse()) {
      size += kept.store.size;
      if (size > MAX_KEPT_SIZE) this.#take(each);
    }
  }
}

async function newestSession(folder: string): Promise<string | undefined> {
  const names = existsSync(folder) ? await readdir(folder) : [];
  const files = names.filter((name) => name.endsWith(".jsonl")).map((name) => join(folder, name));
  const times = await Promise.all(files.map(async (file) => (await stat(file)).mtimeMs));
  const newest = Math.max(...times);
  return files[times.indexOf(newest)];
}
