import { randomBytes } from "node:crypto";
import { stat } from "node:fs/promises";
import { basename, dirname, resolve } from "node:path";
import { findRealPath } from "../../runtime/files/findRealPath.ts";
import { isInside } from "../storage/isInside.ts";
import { statusOf } from "./pipeFileStream.ts";

const LIFETIME_MS = 30 * 60 * 1000;
const MAX_SESSIONS = 64;

interface HtmlPreviewSession {
  rootDirectory: string;
  entryFileName: string;
  expiresAt: number;
}

/** Lets a previewed HTML page load the files of its folder, at an address that nobody can guess. */
export class HtmlPreviewSessionRegistry {
  /** By id, the oldest first. */
  readonly #sessions = new Map<string, HtmlPreviewSession>();
  readonly #now: () => number;

  constructor(now: () => number = Date.now) {
    this.#now = now;
  }

  async create(filePath: string): Promise<{ id: string; entryFileName: string }> {
    const entry = await findRealPath(filePath);
    if (!(await stat(entry)).isFile()) throw new Error("HTML preview target is not a file");
    this.#dropExpired();
    const id = randomBytes(24).toString("base64url");
    const entryFileName = basename(entry);
    this.#sessions.set(id, {
      rootDirectory: dirname(entry),
      entryFileName,
      expiresAt: this.#now() + LIFETIME_MS,
    });
    for (const oldest of this.#sessions.keys()) {
      if (this.#sessions.size <= MAX_SESSIONS) break;
      this.#sessions.delete(oldest);
    }
    return { id, entryFileName };
  }

  /** The file that the previewed page asks for; undefined if its folder has no such file, or the session is over. */
  async resolve(id: string, relativePath: string): Promise<string | undefined> {
    this.#dropExpired();
    const session = this.#sessions.get(id);
    if (!session) return undefined;
    const { rootDirectory, entryFileName } = session;
    let path: string;
    try {
      path = await findRealPath(resolve(rootDirectory, relativePath || entryFileName));
    } catch (error) {
      if (statusOf(error as NodeJS.ErrnoException) === 404) return undefined;
      throw error;
    }
    if (!isInside(rootDirectory, path) || !(await stat(path)).isFile()) return undefined;
    session.expiresAt = this.#now() + LIFETIME_MS;
    return path;
  }

  #dropExpired(): void {
    for (const [id, { expiresAt }] of this.#sessions) {
      if (expiresAt < this.#now()) this.#sessions.delete(id);
    }
  }
}
