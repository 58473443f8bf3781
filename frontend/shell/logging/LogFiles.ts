import { localDay } from "../../../shared/localTime.ts";

const FLUSH_DELAY_MS = 500;
const LOG_RETENTION_DAYS = 7;
const DAY_MS = 24 * 3_600_000;

/** The file operations that `LogFiles` needs, and the folder of the log files. */
export interface LogFileBackend {
  logDir(): Promise<string>;
  exists(path: string): Promise<boolean>;
  mkdir(path: string, options: { recursive: true }): Promise<void>;
  appendTextFile(path: string, text: string): Promise<void>;
  readDir(path: string): Promise<{ name: string }[]>;
  remove(path: string): Promise<void>;
}

/** Writes one log file a day. Lines that cannot be written are dropped: reporting it would only log more. */
export class LogFiles {
  readonly #backend: LogFileBackend;
  #lines: string[] = [];
  #flushTimer: ReturnType<typeof setTimeout> | undefined;
  #folder: string | undefined;
  #cleaned = false;

  constructor(backend: LogFileBackend) {
    this.#backend = backend;
    // The first flush also deletes old log files. It is scheduled here, so that this happens even if the page never
    // logs anything.
    this.#scheduleFlush();
  }

  /** Adds a line. Lines are collected for half a second and then written together. */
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

  /**
   * The log folder, created if necessary; undefined when that fails, and the next flush then tries again. The first
   * success also deletes old log files.
   */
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
