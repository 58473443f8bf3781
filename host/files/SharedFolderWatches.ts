import { type FSWatcher, type WatchListener, watch } from "node:fs";
import { basename, dirname, join, sep } from "node:path";

/** Tells of changes to a folder's direct entries. Returns the function that ends that. */
export type WatchFolder = (
  folder: string,
  onChange: WatchListener<string>,
  onError: () => void,
) => () => void;

interface WatchedFolder {
  /** Windows knows no cases. */
  key: string;
  folder: string;
  onChange: WatchListener<string>;
  onError: () => void;
}

const keyOf = (path: string) => path.toLowerCase();
const isBelow = (key: string, other: string) => key.startsWith(other.endsWith(sep) ? other : other + sep);

/**
 * One watch of the system for all folders that lie in each other: Windows renames no folder while anything below it is
 * watched by itself.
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

  /** Gives the last failure; whoever it concerns is told, and forgotten. */
  #arrange(): unknown {
    let failure: unknown;
    const folders = new Map([...this.#watched].map(({ key, folder }) => [key, folder]));
    const keys = [...folders.keys()];
    const tops = keys.filter((key) => !keys.some((other) => isBelow(key, other)));
    // First the new ones, so that no change falls between.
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
      // Without a name it is not known what has changed.
      const parent = name === null ? undefined : keyOf(dirname(join(folder, name)));
      for (const { key, onChange } of this.#watchedIn(top)) {
        if (name === null || parent === key) onChange(event, name && basename(name));
      }
    });
    return handle.on("error", () => this.#lose(top));
  }
}
