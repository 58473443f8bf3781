import { exists, mkdir, readDir, readTextFile, remove, writeTextFile } from "./desktopBridge/fileSystem.ts";
import { appDataDir } from "./desktopBridge/paths.ts";
import { createLogger } from "./logging/logger.ts";

const log = createLogger("kept-records");

/** Windows ends the program without a word when it shuts down: all but the last moment must lie on disk by then. */
const QUIET_MS = 3000;
const LONGEST_QUIET_MS = 30_000;
/** A large workbook holds up the page while it is written, so it is written more seldom. */
const QUIET_FOR_EACH_MS_OF_WRITING = 10;

interface RecordSource<Value> {
  /** The name of the folder, inside the data folder, with a file for each record. */
  folder: string;
  keyOf(value: Value): string;
  /** The record as it stands, or nothing when there is none to keep. `isLeaving`: the user works on it no longer. */
  read(key: string, isLeaving: boolean): Promise<Value | undefined>;
}

/** Takes what the user has begun, and neither saved nor sent, from one run of the program to the next. */
export class KeptRecords<Value> {
  readonly #source: RecordSource<Value>;
  /** By their keys, where the records lie. */
  readonly #places = new Map<string, string>();
  readonly #writingTimes = new Map<string, number>();
  readonly #waiting = new Map<string, ReturnType<typeof setTimeout>>();
  /** What is written and removed for one key must not overtake each other. */
  readonly #lastUpdates = new Map<string, Promise<void>>();

  constructor(source: RecordSource<Value>) {
    this.#source = source;
  }

  /** Writes the record once it has been left alone for a moment. */
  keepSoon(key: string): void {
    clearTimeout(this.#waiting.get(key));
    const wanted = (this.#writingTimes.get(key) ?? 0) * QUIET_FOR_EACH_MS_OF_WRITING;
    const quietMs = Math.min(Math.max(wanted, QUIET_MS), LONGEST_QUIET_MS);
    this.#waiting.set(
      key,
      setTimeout(() => void this.#update(key, false), quietMs),
    );
  }

  /** For the end of the page, and for a record that is no longer needed. Never fails. */
  keepNow(key: string): Promise<void> {
    return this.#update(key, true);
  }

  /** Hands over what an earlier run has kept. Never fails; what cannot be taken stays where it lies. */
  async restore(take: (value: Value) => void): Promise<void> {
    try {
      const folder = await this.#folder();
      if (!(await exists(folder))) return;
      // A crash in the middle of a write leaves a second file beside the record.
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
