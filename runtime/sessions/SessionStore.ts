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

/** A session's entries, in memory and in its file. Each one is on disk before the work goes on. */
export class SessionStore {
  #cwd: string;
  /** Absent if the session is only kept in memory. The file is created with the first entry. */
  readonly file: string | undefined;
  readonly history = new SessionHistory();
  #id: string = randomUUID();
  #hasHeader = false;
  /** How many bytes the file has, as far as this store has read and written it. */
  #size = 0;
  /** The file ends in the middle of a line: a crash or a full disk cut an entry off. */
  #endsInLine = false;
  /** The removal of the turns that `replaceTurns` has hidden. It counts in memory, but is not in the file yet. */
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
      // Session files of earlier versions contain pictures as they came, in forms that some models refuse.
      const message = entry.type === "message" && (await withViewablePictures(entry.message));
      store.history.add(message ? { ...entry, message } : entry);
    }
    store.history.closeOpenCalls();
    return store;
  }

  /**
   * Prepares the session to go on in `cwd` without reading its file again. False if the file must be read, because it
   * differs from what is in memory: somebody else has written to it, a write of ours has failed, or it still has turns
   * that `replaceTurns` has only hidden.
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

  /** Stays the same whenever the session is opened. */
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

  /**
   * Hides these turns. `completeReplacement` then removes them from the file, too. Without it, they are back when the
   * session is opened again.
   */
  replaceTurns(turns: string[]): void {
    this.#replacement = entryOf({ type: "removal", turns });
    this.history.add(this.#replacement);
  }

  completeReplacement(): void {
    if (this.#replacement) this.#write(this.#replacement);
    this.#replacement = undefined;
  }

  /** Whether turns are hidden by `replaceTurns` that nothing has replaced yet. */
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
    // If this write fails half-way, the next entry must start on a new line.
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

/** Undefined for a line that was cut off, for example by a crash. */
function parseEntry(line: string): SessionEntry | undefined {
  const entry = jsonIn(line);
  return isRecord(entry) && typeof entry.type === "string" ? (entry as unknown as SessionEntry) : undefined;
}
