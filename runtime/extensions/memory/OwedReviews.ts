/*
 * Keeps one JSON object on disk, which each change reads anew and rewrites whole, synchronously,
 * so no other code of this process can run in between.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { recordOf } from "../../../shared/looseValues.ts";
import { withMovedFolders } from "../../files/movedFolders.ts";

/** Reviews that have not ended yet: of each session's file, the workspace. What the program's end cuts off stays here. */
export class OwedReviews {
  readonly #file: string;

  constructor(folder: string) {
    this.#file = join(folder, "owed-reviews.json");
  }

  list(): [file: string, workspacePath: string][] {
    try {
      const owed = recordOf(JSON.parse(withMovedFolders(readFileSync(this.#file, "utf8"))));
      return Object.entries(owed).map(([file, workspacePath]) => [file, String(workspacePath)]);
    } catch {
      // A missing or unreadable file counts as an empty list, and the next write creates it
      // afresh.
      return [];
    }
  }

  add(file: string, workspacePath = ""): void {
    this.#write([...this.list(), [file, workspacePath]]);
  }

  settle(file: string): void {
    this.#write(this.list().filter(([owed]) => owed !== file));
  }

  #write(owed: [string, string][]): void {
    mkdirSync(dirname(this.#file), { recursive: true });
    // For a repeated file the later pair wins, so adding it twice leaves one entry with the newer
    // workspace.
    writeFileSync(this.#file, JSON.stringify(Object.fromEntries(owed)));
  }
}
