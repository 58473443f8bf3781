import { readFileSync } from "node:fs";
import { isMissing, replaceFile, restoreBackupSync } from "../../files/atomicFile.ts";
import { joinEntries, splitPieces } from "./entries.ts";

/** Runs the tasks of one key one after another. */
interface Queues {
  run<Result>(key: string, task: () => Promise<Result>): Promise<Result>;
}

/** Reads and writes files of entries. All who change them share one of these, so that no change is lost. */
export class MemoryFiles {
  readonly #queues: Queues;

  constructor(queues: Queues) {
    this.#queues = queues;
  }

  /** Each entry's whole text. A missing file has none. */
  async read(path: string): Promise<string[]> {
    return (await this.readPieces(path)).filter(Boolean);
  }

  /** With the empty pieces. A read waits for its turn, too: after a crash it restores the file from its backup. */
  readPieces(path: string): Promise<string[]> {
    return this.#queues.run(path, async () => piecesOf(path));
  }

  /**
   * Lets `change` decide on the entries as they are at that moment; resolves when the disk has the result. With the
   * same entries the file stays untouched.
   */
  update(
    path: string,
    change: (texts: string[], pieces: string[]) => string[] | Promise<string[]>,
  ): Promise<void> {
    return this.#queues.run(path, async () => {
      const pieces = piecesOf(path);
      const texts = pieces.filter(Boolean);
      const before = joinEntries(texts);
      const after = joinEntries(await change(texts, pieces));
      if (after !== before) await replaceFile(path, after);
    });
  }
}

/** The files are small and every turn waits for them: to ask another thread would cost more than the read. */
function piecesOf(path: string): string[] {
  try {
    return splitPieces(readFileSync(path, "utf8"));
  } catch (error) {
    if (!isMissing(error)) throw error;
    return restoreBackupSync(path) ? piecesOf(path) : [];
  }
}
