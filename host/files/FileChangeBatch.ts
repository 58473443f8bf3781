import type { FileChangeEvent, FileChangeType } from "../../shared/api/files.ts";

/** Changes are sent once nothing more has changed for this long. */
const CHANGE_BATCH_DELAY_MS = 150;
const MAX_PENDING_PATHS = 500;

/** Gathers changes below one watched path, and sends those that come in quick succession as one event. */
export class FileChangeBatch {
  readonly #root: string;
  readonly #publish: (event: FileChangeEvent) => void;
  readonly #pending = new Map<string, FileChangeType>();
  #overflow = false;
  #timer: NodeJS.Timeout | undefined;

  constructor(root: string, publish: (event: FileChangeEvent) => void) {
    this.#root = root;
    this.#publish = publish;
  }

  /** `path` is undefined when the system does not say what has changed. */
  add(type: FileChangeType, path: string | undefined): void {
    if (path === undefined || (!this.#pending.has(path) && this.#pending.size >= MAX_PENDING_PATHS)) {
      this.#pending.clear();
      this.#overflow = true;
    }
    // A new file is mostly written to at once. It still counts as created, since nobody has been told of it yet.
    const isNew = path !== undefined && this.#pending.get(path) === "create";
    if (path !== undefined && !this.#overflow) this.#pending.set(path, isNew ? "create" : type);
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flush(), CHANGE_BATCH_DELAY_MS).unref();
  }

  flush(): void {
    const overflow = this.#overflow;
    const changes = overflow
      ? [{ type: "create" as const, path: this.#root }]
      : [...this.#pending].map(([path, type]) => ({ type, path }));
    this.dispose();
    if (changes.length === 0) return;
    this.#publish({
      type: changes.some(({ type }) => type === "create") ? "create" : "change",
      path: this.#root,
      paths: changes.map(({ path }) => path),
      changes,
      overflow,
    });
  }

  /** Drops all changes that have not been sent yet. */
  dispose(): void {
    clearTimeout(this.#timer);
    this.#pending.clear();
    this.#overflow = false;
  }
}
