import { statSync } from "node:fs";
import { constants, type FileHandle, open } from "node:fs/promises";
import { dirname } from "node:path";
import { makeFolder, replaceFile, syncFolder } from "../../../runtime/files/atomicFile.ts";

/**
 * On Linux, a write to a file opened with `O_DSYNC` returns only when the data is on the disk, which saves a separate
 * `datasync` for each append. On other systems the data may still be in the disk's own cache then.
 */
const flushesItself = process.platform === "linux";
const { O_APPEND, O_CREAT, O_WRONLY, O_DSYNC } = constants;
const flags = O_APPEND | O_CREAT | O_WRONLY | (flushesItself ? O_DSYNC : 0);

/**
 * Appends lines to a journal; `append` resolves only when they are on the disk. The file stays open between two
 * appends: opening and closing it each time would make up a third of the time.
 */
export class JournalFile {
  readonly #path: string;
  /** What the file's last line lacks, such as its line feed. It is written before the next line. */
  #missingEnding: string;
  #file: FileHandle | undefined;
  #inode = 0n;
  /** Length of the file up to the end of the last successful append. */
  #size = 0;
  /** The file's `identityOf` at our last read or write. If it differs now, another program has changed the file. */
  #identity: string | undefined;
  /** Bytes after `#size` are left from an append that failed, and must be cut off. */
  #hasRemains = false;

  constructor(path: string, missingEnding: string, identity: string | undefined) {
    this.#path = path;
    this.#missingEnding = missingEnding;
    this.#identity = identity;
  }

  /** Whether another program, such as one that synchronises files, has meanwhile replaced or deleted the file. */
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
      // Remove what was written in part: the caller is told that these events were not stored, so they must not appear
      // at the next start. If this fails too, the next append does it first.
      await this.#cutBack().catch(() => {});
      throw error;
    }
    this.#hasRemains = false;
    this.#missingEnding = "";
    this.#size += bytes.length;
    this.#identity = nameOf(this.#inode, this.#size);
  }

  async replace(text: string): Promise<void> {
    // On Windows, an open file cannot be replaced.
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
      // For a new file, the folder must be synced too: otherwise the file itself could be gone after a power cut.
      if (size === 0) await syncFolder(folder);
      if (!this.#hasRemains) this.#size = size;
      return file;
    } catch (error) {
      await file.close();
      throw error;
    }
  }

  async #cutBack(): Promise<void> {
    // A handle of its own: on Windows, a file cannot be shortened through one that was opened for appending.
    await using file = await open(this.#path, "r+");
    await file.truncate(this.#size);
    await file.datasync();
    this.#hasRemains = false;
  }
}

/**
 * The inode and size of the file at a path, which change when another program writes it; undefined without a file.
 * Synchronous, because it is called very often.
 */
export function identityOf(path: string): string | undefined {
  const found = statSync(path, { bigint: true, throwIfNoEntry: false });
  return found && nameOf(found.ino, found.size);
}

function nameOf(inode: bigint, size: bigint | number): string {
  return `${inode} ${size}`;
}
