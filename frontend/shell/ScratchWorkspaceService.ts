import { localTimestamp } from "../../shared/localTime.ts";
import { exists, mkdir } from "./desktopBridge/fileSystem.ts";
import { homeDir } from "./desktopBridge/paths.ts";

interface FileSystem {
  homeDir(): Promise<string>;
  exists(path: string): Promise<boolean>;
  mkdir(path: string, options: { recursive: boolean }): Promise<void>;
}

const MAX_CANDIDATES = 100;

/**
 * Creates an empty folder for a conversation that has none of its own. Its name is the current time; other code
 * recognises such folders by that name (`isAutoCreatedScratchWorkspace`).
 */
export class ScratchWorkspaceService {
  readonly #files: FileSystem;

  constructor(files: FileSystem) {
    this.#files = files;
  }

  async create(now = new Date()): Promise<string> {
    const home = (await this.#files.homeDir()).replaceAll("\\", "/").replace(/\/$/, "");
    const root = `${home}/.tavo/workspace`;
    await this.#files.mkdir(root, { recursive: true });
    const name = localTimestamp(now);
    for (let candidate = 0; candidate < MAX_CANDIDATES; candidate++) {
      const suffix = candidate === 0 ? "" : `-${String(candidate).padStart(2, "0")}`;
      const folder = `${root}/${name}${suffix}`;
      if (await this.#claim(folder)) return folder;
    }
    throw new Error(`Unable to allocate scratch workspace under ${root}`);
  }

  /**
   * Returns false when the folder exists already. `mkdir` without `recursive` refuses an existing folder, so two calls
   * at the same time cannot both get it.
   */
  async #claim(folder: string): Promise<boolean> {
    try {
      await this.#files.mkdir(folder, { recursive: false });
      return true;
    } catch (error) {
      if (await this.#files.exists(folder)) return false;
      throw error;
    }
  }
}

export const scratchWorkspaceService = new ScratchWorkspaceService({ homeDir, exists, mkdir });
