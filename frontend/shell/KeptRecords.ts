import { exists, mkdir, readDir, readTextFile, remove, writeTextFile } from "./desktopBridge/fileSystem.ts";
import { appDataDir } from "./desktopBridge/paths.ts";
import { createLogger } from "./logging/logger.ts";

const log = createLogger("kept-records");

/**
 * A record is written once it has not changed for this long. Saving at the end is not enough: when Windows shuts down,
 * it ends the program without notice.
 */
const QUIET_MS = 3000;
const LONGEST_QUIET_MS = 30_000;
/**
 * Writing a large workbook holds up the page. So the longer a record took to write, the longer it must stay unchanged
 * before it is written again.
 */
const QUIET_FOR_EACH_MS_OF_WRITING = 10;

interface RecordSource<Value> {
  /** A folder inside the data folder. Each record is a file in it. */
  folder: string;
  keyOf(value: Value): string;
  /** Undefined when there is nothing to keep. `isLeaving` says that the user has stopped working on the record. */
  read(key: string, isLeaving: boolean): Promise<Value | undefined>;
}

/** Stores what the user has begun but neither saved nor sent, so that it is there again after a restart. */
export class KeptRecords<Value> {
  readonly #source: RecordSource<Value>;
  /** The path of each record's file, by the record's key. */
  readonly #places = new Map<string, string>();
  readonly #writingTimes = new Map<string, number>();
  readonly #waiting = new Map<string, ReturnType<typeof setTimeout>>();
  /** The last write or removal for each key. The next one waits for it, so that they cannot overtake each other. */
  readonly #lastUpdates = new Map<string, Promise<void>>();

  constructor(source: RecordSource<Value>) {
    this.#source = source;
  }

  /** Writes the record as soon as it has not changed for a few seconds. */
  keepSoon(key: string): void {
    clearTimeout(this.#waiting.get(key));
    const wanted = (this.#writingTimes.get(key) ?? 0) * QUIET_FOR_EACH_MS_OF_WRITING;
    const quietMs = Math.min(Math.max(wanted, QUIET_MS), LONGEST_QUIET_MS);
    this.#waiting.set(
      key,
      setTimeout(() => void this.#update(key, false), quietMs),
    );
  }

  /** Writes or removes the record at once, when the page closes or the user has finished with it. Never rejects. */
  keepNow(key: string): Promise<void> {
    return this.#update(key, true);
  }

  /** Gives `take` all records of earlier starts. Never rejects; a file that can't be read stays on the disk. */
  async restore(take: (value: Value) => void): Promise<void> {
    try {
      const folder = await this.#folder();
      if (!(await exists(folder))) return;
      // Only the `.json` files: a crash during a write leaves a temporary file beside the record.
      const records = (await readDir(folder)).filter(({ name }) => name.endsWith(".json"));
      await Promise.all(records.map(({ path }) => this.#restore(path, take)));
    } catch (error) {
      log.warn(`${this.#source.folder} could not be read`, error);
    }
  }

  async #restore(place: string, take: (value: Value) => void): Promise<void> {
    let key: unknown;
    try {
      const value: Value = JSON.parse(await readTextFile(place));
      key = this.#source.keyOf(value);
      if (typeof key !== "string") throw new Error("It has no key");
      this.#places.set(key, place);
      take(value);
    } catch (error) {
      this.#places.delete(String(key));
      log.warn(`A kept record could not be read: ${place}`, error);
    }
  }

  #update(key: string, isLeaving: boolean): Promise<void> {
    clearTimeout(this.#waiting.get(key));
    this.#waiting.delete(key);
    const update = (this.#lastUpdates.get(key) ?? Promise.resolve())
      .then(() => this.#write(key, isLeaving))
      .catch((error) => log.error(`What the user has begun could not be kept: ${key}`, error));
    this.#lastUpdates.set(key, update);
    return update;
  }

  async #write(key: string, isLeaving: boolean): Promise<void> {
    const start = performance.now();
    const value = await this.#source.read(key, isLeaving);
    const known = this.#places.get(key);
    if (!value) {
      this.#places.delete(key);
      if (known) await remove(known);
      return;
    }
    const folder = await this.#folder();
    if (this.#places.size === 0) await mkdir(folder, { recursive: true });
    const place = known ?? `${folder}/${crypto.randomUUID()}.json`;
    this.#places.set(key, place);
    await writeTextFile(place, JSON.stringify(value));
    this.#writingTimes.set(key, performance.now() - start);
  }

  async #folder(): Promise<string> {
    return `${await appDataDir()}/${this.#source.folder}`;
  }
}
