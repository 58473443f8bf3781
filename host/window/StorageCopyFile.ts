import { join } from "node:path";
import type { StorageCopy } from "../../shared/bridge.ts";
import { log } from "../log.ts";
import { PrivateJsonFile } from "../storage/PrivateJsonFile.ts";

/** What the main window's page has stored, for a browser that has lost it. */
export class StorageCopyFile {
  readonly #file: PrivateJsonFile;

  constructor(dataDirectory: string) {
    this.#file = new PrivateJsonFile(join(dataDirectory, "window-storage.json"));
  }

  /** Never fails: the window opens all the same. */
  async read(): Promise<Partial<StorageCopy>> {
    try {
      return await this.#file.read();
    } catch (error) {
      log("TavoAgent", "The copy of what the window's page has stored cannot be read:", error);
      return {};
    }
  }

  /** An older copy comes from a page that had to begin with nothing, since this file could not be read either. */
  replace(copy: StorageCopy): Promise<void> {
    return this.#file.change(({ revision }) => (Number(revision) > copy.revision ? undefined : { ...copy }));
  }
}
