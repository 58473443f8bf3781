import { statSync } from "node:fs";
import { constants, type FileHandle, open } from "node:fs/promises";
import { dirname } from "node:path";
import { makeFolder, replaceFile, syncFolder } from "../../../runtime/files/atomicFile.ts";

/**
 * Linux brings every write to a file opened with `O_DSYNC` to the disk before it returns. That saves a way
 * through the thread pool for each append. Elsewhere it stops short of the disk's own cache.
 */
const flushesItself = process.platform === "linux";
const { O_APPEND, O_CREAT, O_WRONLY, O_DSYNC } = constants;
const flags = O_APPEND | O_CREAT | O_WRONLY | (flushesItself ? O_DSYNC : 0);

/**
 * Takes lines for a journal and answers only when the disk has them. The file stays open between two appends:
 * opening and closing it would cost a third of the time.
 */
export class JournalFile {
  readonly #path: string;
  /** What the file's last line still lacks, to go before the next one. */
  #missingEnding: string;
  #file: FileHandle | undefined;
  #inode = 0n;
  /** Length of what was stored for good. */
  #size = 0;
  /** By which it was known when it last held what we know. */
  #identity: string | undefined;
  /** Something behind `#size` belongs to an append that failed. */
  #hasRemains = false;

  constructor(path: string, missingEnding: string, identity: string | undefined) {
    this.#path = path;
    this.#missingEnding = missingEnding;
    this.#identity = identity;
  }

  /** Whether another program, such as one that synchronises files, has replaced or deleted the file since. */
  get fate(): "same" | "replaced" | "gone" {
    const identity = identityOf(this.#path);
    if (identity === this.#identity || this.#hasRemains) return "same";
    return identity === undefined ? "gone" : "replaced";
  }

  async append(lines: string): Promise<void> {
    this.#file ??= await this.#open();
    const file = this.#file;
    if (this.#hasRemains) await this.#cutBack();
    const bytes = Buffer.from(this.#missingEnding + lines);
    this.#hasRemains = true;
    try {
      for (let written = 0; written < bytes.length; ) {
        written += (await file.write(bytes, written)).bytesWritten;
      }
      if (!flushesItself) await file.datasync();
    } catch (error) {
      // Events that were answered as failed must not come back at the next start. If this fails too, the next
      // append begins with it.
      await this.#cutBack().catch(() => {});
      throw error;
    }
    this.#hasRemains = false;
    this.#missingEnding = "";
    this.#size += bytes.length;
    this.#identity = nameOf(this.#inode, this.#size);
  }

  async replace(text: string): Promise<void> {
    // Windows replaces no file that is open.
    await this.close();
    await replaceFile(this.#path, text);
    this.#missingEnding = "";
    this.#hasRemains = false;
    this.#identity = identityOf(this.#path);
  }

  async close(): Promise<void> {
    const file = this.#file;
    this.#file = undefined;
    await file?.close();
  }

  async #open(): Promise<FileHandle> {
    const folder = dirname(this.#path);
    await makeFolder(folder);
    const file = await open(this.#path, flags);
    try {
      const { size: exactSize, ino } = await file.stat({ bigint: true });
      const size = Number(exactSize);
      this.#inode = ino;
      // A new file's name must outlast a power cut like its lines.
      if (size === 0) await syncFolder(folder);
      if (!this.#hasRemains) this.#size = size;
      return file;
    } catch (error) {
      await file.close();
      throw error;
    }
  }

  async #cutBack(): Promise<void> {
    // Windows refuses to shorten a file through a handle that was opened for appending.
    await using file = await open(this.#path, "r+");
    await file.truncate(this.#size);
    await file.datasync();
    this.#hasRemains = false;
  }
}

/** Names the file that lies at a path now; undefined without one. Synchronous: it is asked very often. */
export function identityOf(path: string): string | undefined {
  const found = statSync(path, { bigint: true, throwIfNoEntry: false });
  return found && nameOf(found.ino, found.size);
}

function nameOf(inode: bigint, size: bigint | number): string {
  return `${inode} ${size}`;
}
