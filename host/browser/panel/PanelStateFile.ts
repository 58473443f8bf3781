import { join } from "node:path";
import { isMissing } from "../../../runtime/files/atomicFile.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { log } from "../../log.ts";
import { keepDamagedFile, readJsonFile } from "../../storage/jsonFiles.ts";
import { AtomicJsonFileWriter } from "../../storage/jsonFileWriters.ts";
import { SerialQueue } from "../../storage/SerialQueue.ts";

const PERSISTENCE_VERSION = 5;
const WRITE_DELAY_MS = 250;

/**
 * The name under which the single workbench of old versions stands among the saved conversations. The first
 * conversation without a saved workbench takes it over.
 */
export const LEGACY_WORKSPACE = "__legacy__";

export interface PanelState {
  width: unknown;
  conversations: Iterable<readonly [string, unknown]>;
}

/** The file that keeps the workbenches across restarts. It is read once, and written shortly after each change. */
export class PanelStateFile {
  readonly #path: string;
  readonly #writer: AtomicJsonFileWriter;
  readonly #writes = new SerialQueue();
  readonly #current: () => PanelState;
  #timer: NodeJS.Timeout | undefined;
  /** The file on disk could not be read. It has to be copied before it is overwritten. */
  #holdsUnread = false;
  #isClosed = false;

  constructor(dataDirectory: string, current: () => PanelState) {
    this.#path = join(dataDirectory, "browser", "panel-state.json");
    this.#writer = new AtomicJsonFileWriter(this.#path, { indentation: 0 });
    this.#current = current;
  }

  /** Undefined when the file is missing, damaged or from a newer version of the program. */
  async load(): Promise<PanelState | undefined> {
    try {
      const file = await readJsonFile(this.#path);
      if (file === undefined) return undefined;
      return stateOf(file);
    } catch (error) {
      log("BrowserPanel", "The saved tabs cannot be read:", (error as Error).message);
      this.#holdsUnread = true;
      return undefined;
    }
  }

  schedulePersist(): void {
    if (this.#isClosed) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#persist(), WRITE_DELAY_MS).unref();
  }

  /** Writes the present state at once. Later changes are not written any more. */
  async close(): Promise<void> {
    this.#isClosed = true;
    clearTimeout(this.#timer);
    await this.#persist();
  }

  async #persist(): Promise<void> {
    try {
      await this.#writes.run(async () => {
        await this.#keepUnreadFile();
        const { width, conversations } = this.#current();
        const file = {
          version: PERSISTENCE_VERSION,
          width,
          conversations: Object.fromEntries(conversations),
        };
        await this.#writer.write(file);
      });
    } catch (error) {
      log("BrowserPanel", "Failed to persist state:", error);
    }
  }

  async #keepUnreadFile(): Promise<void> {
    if (!this.#holdsUnread) return;
    await keepDamagedFile(this.#path).catch((error) => {
      if (!isMissing(error)) throw error;
    });
    this.#holdsUnread = false;
  }
}

function stateOf(file: unknown): PanelState {
  const { version, width, conversations, tabs, activeTabId } = isRecord(file) ? file : ({} as never);
  if (version === 1 && Array.isArray(tabs)) {
    return { width, conversations: [[LEGACY_WORKSPACE, { activeTabId, tabs }]] };
  }
  if ([2, 3, 4, 5].includes(version as number) && isRecord(conversations)) {
    return { width, conversations: Object.entries(conversations) };
  }
  throw new Error(`unknown layout of version ${version}`);
}
