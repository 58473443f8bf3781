/*
 * Gathers the folders whose listing may be out of date and has them refreshed in one batch.
 * `notify` and `reconcileVisible` put folders into `#marked`, and both then restart one shared
 * timer, so the batch goes out only after 150 ms without a further call. Only folders that
 * `cachedDirectories` names can be marked, since the others have no listing to renew. `dispose`
 * drops the marks and the timer together.
 */
import type { FileChangeEvent } from "../../../shared/api/files.ts";
import { normalizedFsPath, parentDirectoryOf, sameFsPath } from "../../shell/desktopBridge/fsPaths.ts";

const DIRECTORY_REFRESH_DELAY_MS = 150;

/** When something changes on disk, has the folders concerned listed again: each once, however many changes come. */
export class WorkspaceDirectoryRefreshCoordinator {
  readonly #rootPath: string;
  readonly #cachedDirectories: () => Iterable<string>;
  readonly #refreshDirectory: (path: string) => void;
  /**
   * From the normalised path to the path as the cache spells it. The key merges different
   * spellings of one folder, and the value is what `#refreshDirectory` receives.
   */
  readonly #marked = new Map<string, string>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    rootPath: string,
    cachedDirectories: () => Iterable<string>,
    refreshDirectory: (path: string) => void,
  ) {
    this.#rootPath = rootPath;
    this.#cachedDirectories = cachedDirectories;
    this.#refreshDirectory = refreshDirectory;
  }

  notify({ paths, changes, overflow }: FileChangeEvent): void {
    const cached = this.#cached();
    // After an overflow the event's own paths are not consulted: every cached folder is marked.
    if (overflow) for (const [key, path] of cached) this.#marked.set(key, path);
    else {
      // A listing holds only names, so a file whose content has changed does not concern it.
      const entries = changes.filter(({ type }) => type !== "change").map(({ path }) => path);
      // `paths` counts only when `changes` is empty. If `changes` holds nothing but content
      // changes, `entries` is empty and nothing is marked.
      const changed = changes.length > 0 ? entries : paths;
      for (const path of changed) {
        // A new or removed entry alters its parent's listing. The root's parent lies outside the
        // tree, so it is left out.
        if (!sameFsPath(path, this.#rootPath)) this.#mark(parentDirectoryOf(path), cached);
        // The path may itself be a cached folder. If it is a file, `#mark` finds no such key and
        // ignores it.
        this.#mark(path, cached);
      }
    }
    this.#schedule();
  }

  /** Has the root's listing read again although no change was reported. */
  reconcileVisible(): void {
    this.#mark(this.#rootPath, this.#cached());
    this.#schedule();
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.#marked.clear();
  }

  #cached(): Map<string, string> {
    return new Map([...this.#cachedDirectories()].map((path) => [normalizedFsPath(path), path]));
  }

  #mark(path: string, cached: ReadonlyMap<string, string>): void {
    const key = normalizedFsPath(path);
    const asCached = cached.get(key);
    // With `D:\w\a` cached, a path `d:/W/a` is stored as `D:\w\a`, the spelling its owner knows.
    if (asCached !== undefined) this.#marked.set(key, asCached);
  }

  #schedule(): void {
    if (this.#marked.size === 0) return;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      const marked = [...this.#marked.values()];
      // Emptied before the callbacks run, so a folder marked during a refresh waits for the next
      // batch and is not lost.
      this.#marked.clear();
      for (const path of marked) this.#refreshDirectory(path);
    }, DIRECTORY_REFRESH_DELAY_MS);
  }
}
