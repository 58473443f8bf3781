import { localTimestamp } from "../../shared/localTime.ts";
import { exists, mkdir } from "./desktopBridge/fileSystem.ts";
import { homeDir } from "./desktopBridge/paths.ts";

interface FileSystem {
  homeDir(): Promise<string>;
  exists(path: string): Promise<boolean>;
  mkdir(path: string, options: { recursive: boolean }): Promise<void>;
}

const MAX_CANDIDATES = 100;

/** Makes an empty folder for work that has none of its own. Others know such a folder by its name alone. */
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

  /** Only one of two claims made at the same time succeeds: without `recursive` an existing folder is refused. */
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
