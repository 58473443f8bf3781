import { basename, join } from "node:path";
import { replaceFileSync } from "../../runtime/files/atomicFile.ts";
import type { GuardedContent, RestoredFile } from "../../shared/api/commands.ts";
import { log } from "../log.ts";
import { DatedCopies } from "./DatedCopies.ts";
import { putDamagedFileAsideSync, readTextSync } from "./jsonFiles.ts";

const HALF_A_DAY_MS = 12 * 3_600_000;

interface GuardedFile {
  content: GuardedContent;
  path: string;
  copies: DatedCopies;
  isSound: (document: unknown) => boolean;
}

/** Protects small JSON files by daily copies. They hold what the user would have to enter again, such as his tasks. */
export class GuardedFiles {
  readonly #copyFolder: string;
  readonly #files: GuardedFile[] = [];
  readonly #restored: RestoredFile[] = [];
  #timer: NodeJS.Timeout | undefined;

  constructor(dataDirectory: string) {
    this.#copyFolder = join(dataDirectory, "backups");
  }

  /** Call it before the file is first read. If the file is damaged or gone, its newest copy takes its place. */
  add(content: GuardedContent, path: string, isSound: GuardedFile["isSound"]): void {
    const copies = new DatedCopies(this.#copyFolder, basename(path, ".json"));
    const file = { content, path, copies, isSound };
    try {
      const text = readTextSync(path);
      if (text === undefined || !holds(text, isSound)) this.#restore(file, text !== undefined);
      this.#files.push(file);
      void this.#keepCopy(file);
    } catch (error) {
      log("storage", `${path} cannot be looked at:`, error);
    }
  }

  /** The list of restored files is given out only once: the page that asks for it tells the user. */
  commands = { restored_files: () => this.#restored.splice(0) };

  /** Looks twice a day whether a copy is due, for a program that runs for weeks. */
  start(): void {
    this.#timer = setInterval(() => this.#keepCopies(), HALF_A_DAY_MS).unref();
  }

  /**
   * Copies the files as the program ends, too. When the program was started for the very first time, they did not exist
   * yet, so that day would have no copy.
   */
  async stop(): Promise<void> {
    clearInterval(this.#timer);
    await this.#keepCopies();
  }

  async #keepCopies(): Promise<void> {
    await Promise.all(this.#files.map((file) => this.#keepCopy(file)));
  }

  #restore({ content, path, copies, isSound }: GuardedFile, isThere: boolean): void {
    const copy = copies.newest((document) => (isSound(document) ? { document } : undefined));
    if (!isThere && !copy) return;
    const keptAt = isThere ? putDamagedFileAsideSync(path) : undefined;
    if (copy) replaceFileSync(path, JSON.stringify(copy.content.document, null, 2));
    this.#restored.push({ content, keptAt, copyOf: copy?.name.split(".").at(-2) });
    log("storage", `${path} was damaged or gone; ${copy?.name ?? "nothing"} takes its place`);
  }

  async #keepCopy({ path, copies, isSound }: GuardedFile): Promise<void> {
    try {
      const text = readTextSync(path);
      if (text !== undefined && holds(text, isSound)) await copies.keep(() => text);
    } catch (error) {
      log("storage", `No copy of ${path} could be made:`, error);
    }
  }
}

function holds(text: string, isSound: GuardedFile["isSound"]): boolean {
  try {
    return isSound(JSON.parse(text));
  } catch {
    return false;
  }
}
