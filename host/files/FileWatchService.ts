import { type WatchListener, watch } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import type { FileChangeEvent } from "../../shared/api/files.ts";
import { FileChangeBatch } from "./FileChangeBatch.ts";
import { SharedFolderWatches, type WatchFolder } from "./SharedFolderWatches.ts";

interface ActiveWatch {
  references: number;
  batch: FileChangeBatch;
  started: Promise<void>;
  stop: () => void;
}

/** Outside Linux, the system may report a file's name in another case than the one in which it was asked for. */
const isSameName = (one: string, other: string) =>
  process.platform === "linux" ? one === other : one.toLowerCase() === other.toLowerCase();

const watchByItself: WatchFolder = (folder, onChange, onError) => {
  const handle = watch(folder, { persistent: false }, onChange).on("error", onError);
  return () => handle.close();
};

/** Watches files, and the direct entries of folders. A path is watched only once, however many callers ask for it. */
export class FileWatchService {
  readonly #publish: (event: FileChangeEvent) => void;
  readonly #watchFolder: WatchFolder;
  readonly #watches = new Map<string, ActiveWatch>();

  constructor(
    publish: (event: FileChangeEvent) => void,
    watchFolder = process.platform === "win32" ? new SharedFolderWatches().watch : watchByItself,
  ) {
    this.#publish = publish;
    this.#watchFolder = watchFolder;
  }

  async watch(path: string): Promise<void> {
    const root = resolve(path);
    const known = this.#watches.get(root);
    if (known) {
      known.references++;
      await known.started;
      // Begins the watch anew: if the folder was deleted and made again, the system still watches the deleted one.
      await this.#open(root, known).catch(() => {});
      return;
    }
    const active: ActiveWatch = {
      references: 1,
      batch: new FileChangeBatch(root, this.#publish),
      started: Promise.resolve(),
      stop: () => {},
    };
    this.#watches.set(root, active);
    active.started = this.#open(root, active).catch((error) => {
      this.#end(root, active);
      throw error;
    });
    await active.started;
  }

  unwatch(path: string): void {
    const root = resolve(path);
    const active = this.#watches.get(root);
    if (active && --active.references === 0) this.#end(root, active);
  }

  closeAll(): void {
    for (const [root, active] of this.#watches) this.#end(root, active);
  }

  async #open(root: string, active: ActiveWatch): Promise<void> {
    const isFolder = (await stat(root)).isDirectory();
    // The caller may have stopped watching while the path was examined.
    if (this.#watches.get(root) !== active) return;
    // A file is watched through its folder. Careful programs save a file by putting a new one in its place, and a watch
    // on the file itself would stay with the old one.
    const folder = isFolder ? root : dirname(root);
    const stopFormer = active.stop;
    const onChange: WatchListener<string> = (event, name) => {
      if (!isFolder && name !== null && !isSameName(name, basename(root))) return;
      const unknown = isFolder && name === null;
      const path = isFolder && name !== null ? join(root, name) : root;
      active.batch.add(event === "rename" ? "create" : "change", unknown ? undefined : path);
    };
    active.stop = this.#watchFolder(folder, onChange, () => this.#end(root, active));
    stopFormer();
  }

  #end(root: string, active: ActiveWatch): void {
    if (this.#watches.get(root) === active) this.#watches.delete(root);
    active.batch.dispose();
    active.stop();
  }
}
