import { randomUUID } from "node:crypto";
import { appendFileSync, mkdirSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isRecord } from "../../shared/isRecord.ts";
import { jsonIn } from "../../shared/looseValues.ts";
import { whenFreeSync } from "../files/atomicFile.ts";
import type { Message } from "../models/types.ts";
import type { SessionEntry, SessionRecord } from "./SessionEntry.ts";
import { SessionHistory } from "./SessionHistory.ts";
import { withViewablePictures } from "./viewablePictures.ts";

const LINE_END = 10;

/** A session's entries: in its file, each on disk before the work goes on, and in memory. */
export class SessionStore {
  #cwd: string;
  /** Absent for a session in memory. It exists from the first entry on. */
  readonly file: string | undefined;
  readonly history = new SessionHistory();
  #id: string = randomUUID();
  #hasHeader = false;
  /** How many bytes the file has, as far as this store has read and written it. */
  #size = 0;
  /** The file ends in the middle of a line: a crash or a full disk cut an entry off. */
  #endsInLine = false;
  /** Counts already, but is not written yet. */
  #replacement: SessionEntry | undefined;

  private constructor(cwd: string, file?: string) {
    this.#cwd = cwd;
    this.file = file;
  }

  static inMemory(cwd: string): SessionStore {
    return new SessionStore(cwd);
  }

  static create(cwd: string, folder: string): SessionStore {
    const time = new Date().toISOString().replaceAll(/[:.]/g, "-");
    return new SessionStore(cwd, join(folder, `${time}_${randomUUID()}.jsonl`));
  }

  /** Without `cwd` the session goes on in the folder that it began in. */
  static async open(file: string, cwd?: string): Promise<SessionStore> {
    const { entries, size, endsInLine } = await readEntries(file);
    const header = entries.find((entry) => entry.type === "session");
    const store = new SessionStore(cwd ?? header?.cwd ?? dirname(file), file);
    store.#size = size;
    store.#endsInLine = endsInLine;
    if (header) {
      store.#id = header.id;
      store.#hasHeader = true;
    }
    for (const entry of entries) {
      // Files of earlier versions hold pictures as they came.
      const message = entry.type === "message" && (await withViewablePictures(entry.message));
      store.history.add(message ? { ...entry, message } : entry);
    }
    store.history.closeOpenCalls();
    return store;
  }

  /**
   * Makes the session ready to go on in this folder, as opening its file would. False when the file says something
   * else: somebody has written to it, a write of ours has failed, or the turns that were to be replaced still stand.
   */
  async resume(cwd: string): Promise<boolean> {
    if (!this.file || this.isReplacing || (await stat(this.file)).size !== this.#size) return false;
    this.#cwd = cwd;
    this.history.closeOpenCalls();
    return true;
  }

  /** Where the session works. */
  get cwd(): string {
    return this.#cwd;
  }

  /** The size of the session's file in bytes. */
  get size(): number {
    return this.#size;
  }

  /** The same at every opening. */
  get id(): string {
    return this.#id;
  }

  add(record: SessionRecord): SessionEntry {
    const entry = entryOf(record);
    this.#write(entry);
    this.history.add(entry);
    return entry;
  }

  async addMessage(message: Message): Promise<SessionEntry> {
    return this.add({ type: "message", message: await withViewablePictures(message) });
  }

  /** Hides these turns. They are gone with `completeReplacement`, or else back at the next opening. */
  replaceTurns(turns: string[]): void {
    this.#replacement = entryOf({ type: "removal", turns });
    this.history.add(this.#replacement);
  }

  completeReplacement(): void {
    if (this.#replacement) this.#write(this.#replacement);
    this.#replacement = undefined;
  }

  /** Turns are hidden, and nothing has taken their place yet. */
  get isReplacing(): boolean {
    return this.#replacement !== undefined;
  }

  #write(entry: SessionEntry): void {
    const { file } = this;
    if (!file) return;
    const header = { id: this.#id, timestamp: Date.now(), type: "session", version: 1, cwd: this.cwd };
    const lines = this.#hasHeader ? [entry] : [header, entry];
    const text = lines.map((line) => `${JSON.stringify(line)}\n`).join("");
    if (!this.#hasHeader) mkdirSync(dirname(file), { recursive: true });
    const written = (this.#endsInLine ? "\n" : "") + text;
    // Should this write fail half-way, the next one must not be glued to what it left.
    this.#endsInLine = true;
    whenFreeSync(() => appendFileSync(file, written));
    this.#size += Buffer.byteLength(written);
    this.#endsInLine = false;
    this.#hasHeader = true;
  }
}

function entryOf(record: SessionRecord): SessionEntry {
  return { id: randomUUID(), timestamp: Date.now(), ...record };
}

async function readEntries(file: string) {
  const bytes = await readFile(file);
  const entries: SessionEntry[] = [];
  for (let start = 0; start < bytes.length; ) {
    const lineEnd = bytes.indexOf(LINE_END, start);
    const end = lineEnd < 0 ? bytes.length : lineEnd;
    const entry = parseEntry(bytes.toString("utf8", start, end));
    if (entry) entries.push(entry);
    start = end + 1;
  }
  return { entries, size: bytes.length, endsInLine: bytes.length > 0 && bytes.at(-1) !== LINE_END };
}

/** Nothing for a line that was cut off. */
function parseEntry(line: string): SessionEntry | undefined {
  const entry = jsonIn(line);
  return isRecord(entry) && typeof entry.type === "string" ? (entry as unknown as SessionEntry) : undefined;
}
