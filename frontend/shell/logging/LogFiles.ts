import { localDay } from "../../../shared/localTime.ts";

const FLUSH_DELAY_MS = 500;
const LOG_RETENTION_DAYS = 7;
const DAY_MS = 24 * 3_600_000;

/** Where the log files live and how they are reached. */
export interface LogFileBackend {
  logDir(): Promise<string>;
  exists(path: string): Promise<boolean>;
  mkdir(path: string, options: { recursive: true }): Promise<void>;
  appendTextFile(path: string, text: string): Promise<void>;
  readDir(path: string): Promise<{ name: string }[]>;
  remove(path: string): Promise<void>;
}

/** One text file a day. It never reports a failure of its own: lines that cannot be written are dropped. */
export class LogFiles {
  readonly #backend: LogFileBackend;
  #lines: string[] = [];
  #flushTimer: ReturnType<typeof setTimeout> | undefined;
  #folder: string | undefined;
  #cleaned = false;

  constructor(backend: LogFileBackend) {
    this.#backend = backend;
    // Old files go even when this page never has anything to write.
    this.#scheduleFlush();
  }

  /** Lines of half a second go into one write. */
  append(line: string): void {
    this.#lines.push(line);
    this.#scheduleFlush();
  }

  async flush(): Promise<void> {
    clearTimeout(this.#flushTimer);
    this.#flushTimer = undefined;
    const batch = this.#lines;
    this.#lines = [];
    const folder = await this.#getLogDir();
    if (!folder || batch.length === 0) return;
    const file = `${folder}/${localDay(new Date())}.log`;
    await this.#backend.appendTextFile(file, `${batch.join("\n")}\n`).catch(() => {});
  }

  #scheduleFlush(): void {
    this.#flushTimer ??= setTimeout(() => void this.flush(), FLUSH_DELAY_MS);
  }

  /** The folder is looked for again at each flush until it is there; old files go once it is. */
  async #getLogDir(): Promise<string | undefined> {
    if (this.#folder) return this.#folder;
    try {
      const folder = await this.#backend.logDir();
      if (!(await this.#backend.exists(folder))) await this.#backend.mkdir(folder, { recursive: true });
      this.#folder = folder;
    } catch {
      return undefined;
    }
    if (!this.#cleaned) {
      this.#cleaned = true;
      void this.#cleanupOldLogs(this.#folder);
    }
    return this.#folder;
  }

  async #cleanupOldLogs(folder: string): Promise<void> {
    const oldest = Date.now() - LOG_RETENTION_DAYS * DAY_MS;
    const entries = await this.#backend.readDir(folder).catch(() => []);
    for (const { name } of entries) {
      const [, year, month, day] = /^(\d{4})-(\d{2})-(\d{2})\.log$/.exec(name) ?? [];
      if (!year || new Date(Number(year), Number(month) - 1, Number(day)).getTime() >= oldest) continue;
      await this.#backend.remove(`${folder}/${name}`).catch(() => {});
    }
  }
}
