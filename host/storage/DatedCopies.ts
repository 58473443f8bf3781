import { existsSync, readdirSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "../../runtime/files/atomicFile.ts";
import { readTextSync } from "./jsonFiles.ts";

const KEPT_MS = 7 * 24 * 3_600_000;

/** Copies of one JSON file, one for each day on which it was used. */
export class DatedCopies {
  readonly #folder: string;
  readonly #name: string;
  readonly #now: () => number;

  /** `name` is the file's name without its ending. */
  constructor(folder: string, name: string, now: () => number = Date.now) {
    this.#folder = folder;
    this.#name = name;
    this.#now = now;
  }

  /** Makes today's copy unless there is one, and deletes copies that are older than a week. */
  async keep(makeText: () => string): Promise<void> {
    const today = join(this.#folder, this.#nameAt(this.#now()));
    if (!existsSync(today)) await replaceFile(today, makeText());
    // A copy's name only tells its day, so one that was made exactly seven days ago counts as old.
    const newestOld = this.#nameAt(this.#now() - KEPT_MS);
    for (const name of this.#names()) if (name <= newestOld) await rm(join(this.#folder, name));
  }

  /** The newest copy that `read` accepts. For a damaged one, `read` returns undefined. */
  newest<Content>(
    read: (document: unknown) => Content | undefined,
  ): { content: Content; name: string } | undefined {
    for (const name of this.#names()) {
      try {
        const content = read(JSON.parse(readTextSync(join(this.#folder, name)) ?? ""));
        if (content !== undefined) return { content, name };
      } catch {}
    }
    return undefined;
  }

  /**
   * The copies' file names, the newest first. Those with a date in the future come last, since the clock was wrong when
   * they were made.
   */
  #names(): string[] {
    if (!existsSync(this.#folder)) return [];
    const today = this.#nameAt(this.#now());
    const dated = readdirSync(this.#folder)
      .filter((name) => /^(.+)\.\d{4}-\d{2}-\d{2}\.json$/.exec(name)?.[1] === this.#name)
      .sort()
      .reverse();
    return [...dated.filter((name) => name <= today), ...dated.filter((name) => name > today)];
  }

  #nameAt(time: number): string {
    return `${this.#name}.${new Date(time).toISOString().slice(0, 10)}.json`;
  }
}
