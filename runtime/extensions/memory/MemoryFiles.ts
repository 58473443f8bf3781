import { readFileSync } from "node:fs";
import { isMissing, replaceFile, restoreBackupSync } from "../../files/atomicFile.ts";
import { joinEntries, splitPieces } from "./entries.ts";

/** Runs the tasks of one key one after another. */
interface Queues {
  run<Result>(key: string, task: () => Promise<Result>): Promise<Result>;
}

/**
 * Reads and writes the memory files. All code that changes these files must share one instance: its queues keep two
 * changes from overwriting each other.
 */
export class MemoryFiles {
  readonly #queues: Queues;

  constructor(queues: Queues) {
    this.#queues = queues;
  }

  /** The whole text of each entry. A missing file has no entries. */
  async read(path: string): Promise<string[]> {
    return (await this.readPieces(path)).filter(Boolean);
  }

  /**
   * Like `read`, but an empty entry stays in the list, so that the others keep their positions. Reading waits in the
   * queue, too, because after a crash it restores the file from its backup.
   */
  readPieces(path: string): Promise<string[]> {
    return this.#queues.run(path, async () => piecesOf(path));
  }

  /**
   * Replaces the entries with what `change` makes of the present ones. Resolves when the file is written. If nothing
   * has changed, the file is left alone.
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

/** Reads synchronously. The files are small and every turn waits for them: an asynchronous read would take longer. */
function piecesOf(path: string): string[] {
  try {
    return splitPieces(readFileSync(path, "utf8"));
  } catch (error) {
    if (!isMissing(error)) throw error;
    return restoreBackupSync(path) ? piecesOf(path) : [];
  }
}
