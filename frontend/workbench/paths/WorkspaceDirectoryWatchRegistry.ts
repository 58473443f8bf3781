import type { FileChangeEvent } from "../../../shared/api/files.ts";
import { watch } from "../../shell/desktopBridge/fileSystem.ts";
import { normalizedFsPath } from "../../shell/desktopBridge/fsPaths.ts";

/** The host can watch only a limited number of folders. */
const MAXIMUM_WATCHES = 128;

type EndWatch = () => Promise<void>;

/** Watches a root folder and those folders below it that were opened last. */
export class WorkspaceDirectoryWatchRegistry {
  readonly #onChange: (event: FileChangeEvent) => void;
  readonly #onError: (error: unknown) => void;
  readonly #maximumWatches: number;
  readonly #watch: typeof watch;
  readonly #active = new Map<string, EndWatch>();
  readonly #pending = new Set<string>();
  #desired = new Set<string>();

  constructor(
    onChange: (event: FileChangeEvent) => void,
    onError: (error: unknown) => void,
    maximumWatches = MAXIMUM_WATCHES,
    startWatch = watch,
  ) {
    this.#onChange = onChange;
    this.#onError = onError;
    this.#maximumWatches = maximumWatches;
    this.#watch = startWatch;
  }

  /** `expandedPaths` are the open folders, in the order in which they were opened. */
  reconcile(rootPath: string, expandedPaths: readonly string[]): void {
    const recent = this.#maximumWatches > 1 ? expandedPaths.slice(1 - this.#maximumWatches) : [];
    const paths = [rootPath, ...recent];
    this.#desired = new Set(paths.map(normalizedFsPath));
    this.#endUndesired();
    for (const path of paths) void this.#start(path);
  }

  dispose(): void {
    this.#desired.clear();
    this.#endUndesired();
  }

  #endUndesired(): void {
    for (const [key, end] of this.#active) {
      if (this.#desired.has(key)) continue;
      this.#active.delete(key);
      end().catch(this.#onError);
    }
  }

  async #start(path: string): Promise<void> {
    const key = normalizedFsPath(path);
    if (this.#active.has(key) || this.#pending.has(key)) return;
    this.#pending.add(key);
    const end = await this.#watch(path, this.#onChange).catch((error) => {
      this.#onError(error);
      return undefined;
    });
    this.#pending.delete(key);
    if (!end) return;
    // The user may have closed the folder, or the whole explorer, before the watch had begun.
    if (this.#desired.has(key)) this.#active.set(key, end);
    else end().catch(this.#onError);
  }
}
