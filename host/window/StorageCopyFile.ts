import { join } from "node:path";
import type { StorageCopy } from "../../shared/bridge.ts";
import { log } from "../log.ts";
import { PrivateJsonFile } from "../storage/PrivateJsonFile.ts";

/** A copy of what the main window's page keeps in its browser's storage, in case the browser loses it. */
export class StorageCopyFile {
  readonly #file: PrivateJsonFile;

  constructor(dataDirectory: string) {
    this.#file = new PrivateJsonFile(join(dataDirectory, "window-storage.json"));
  }

  /** Never fails, because the window has to open even without the copy. */
  async read(): Promise<Partial<StorageCopy>> {
    try {
      return await this.#file.read();
    } catch (error) {
      log("TavoAgent", "The copy of what the window's page has stored cannot be read:", error);
      return {};
    }
  }

  /**
   * Writes the page's copy, unless the file's is newer. That happens when the page had to begin with an empty storage,
   * because this file could not be read either.
   */
  replace(copy: StorageCopy): Promise<void> {
    return this.#file.change(({ revision }) => (Number(revision) > copy.revision ? undefined : { ...copy }));
  }
}
