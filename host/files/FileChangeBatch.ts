import type { FileChangeEvent, FileChangeType } from "../../shared/api/files.ts";

/** Quiet time after which the changes go out. */
const CHANGE_BATCH_DELAY_MS = 150;
const MAX_PENDING_PATHS = 500;

/** Gathers the changes below one watched path into one event for each flurry. */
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

  /** Without a path it is not known what has changed. */
  add(type: FileChangeType, path: string | undefined): void {
    if (path === undefined || (!this.#pending.has(path) && this.#pending.size >= MAX_PENDING_PATHS)) {
      this.#pending.clear();
      this.#overflow = true;
    }
    // Whoever creates a file writes into it at once: it is still new to everybody else.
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

  /** Forgets what has not gone out yet. */
  dispose(): void {
    clearTimeout(this.#timer);
    this.#pending.clear();
    this.#overflow = false;
  }
}
