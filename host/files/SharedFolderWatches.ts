import { type FSWatcher, type WatchListener, watch } from "node:fs";
import { basename, dirname, join, sep } from "node:path";

/** Calls `onChange` when a direct entry of the folder changes. Returns the function that ends the watch. */
export type WatchFolder = (
  folder: string,
  onChange: WatchListener<string>,
  onError: () => void,
) => () => void;

interface WatchedFolder {
  /** The path in lower case, since Windows ignores the case of names. */
  key: string;
  folder: string;
  onChange: WatchListener<string>;
  onError: () => void;
}

const keyOf = (path: string) => path.toLowerCase();
const isBelow = (key: string, other: string) => key.startsWith(other.endsWith(sep) ? other : other + sep);

/**
 * Watches folders on Windows, with a single system watch for all that lie inside each other. Windows refuses to rename
 * a folder while one below it has a watch of its own.
 */
export class SharedFolderWatches {
  readonly #watched = new Set<WatchedFolder>();
  readonly #handles = new Map<string, FSWatcher>();

  readonly watch: WatchFolder = (folder, onChange, onError) => {
    const watched = { key: keyOf(folder), folder, onChange, onError };
    this.#watched.add(watched);
    const failure = this.#arrange();
    if (!this.#watched.has(watched)) throw failure;
    return () => {
      if (this.#watched.delete(watched)) this.#arrange();
    };
  };

  /**
   * Opens and closes system watches to fit the folders in `#watched`. A folder that can't be watched is dropped, and
   * its `onError` called; the last error is returned.
   */
  #arrange(): unknown {
    let failure: unknown;
    const folders = new Map([...this.#watched].map(({ key, folder }) => [key, folder]));
    const keys = [...folders.keys()];
    const tops = keys.filter((key) => !keys.some((other) => isBelow(key, other)));
    // New watches begin before old ones end, so that no change is missed in between.
    for (const top of tops) {
      if (this.#handles.has(top)) continue;
      try {
        this.#handles.set(top, this.#open(top, folders.get(top) as string));
      } catch (error) {
        failure = error;
        this.#lose(top);
      }
    }
    for (const [top, handle] of this.#handles) {
      if (tops.includes(top)) continue;
      this.#handles.delete(top);
      handle.close();
    }
    return failure;
  }

  #watchedIn(top: string): WatchedFolder[] {
    return [...this.#watched].filter(({ key }) => key === top || isBelow(key, top));
  }

  #lose(top: string): void {
    this.#handles.get(top)?.close();
    this.#handles.delete(top);
    const lost = this.#watchedIn(top);
    for (const watched of lost) this.#watched.delete(watched);
    for (const { onError } of lost) onError();
  }

  #open(top: string, folder: string): FSWatcher {
    const handle = watch(folder, { persistent: false, recursive: true }, (event, name) => {
      // `name` is null when Windows does not say what has changed: then all folders are told.
      const parent = name === null ? undefined : keyOf(dirname(join(folder, name)));
      for (const { key, onChange } of this.#watchedIn(top)) {
        if (name === null || parent === key) onChange(event, name && basename(name));
      }
    });
    return handle.on("error", () => this.#lose(top));
  }
}
