import { readFile, rename } from "node:fs/promises";
import { resolve } from "node:path";
import { replaceFile } from "../../../runtime/files/atomicFile.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { log } from "../../log.ts";
import { readJsonFile } from "../../storage/jsonFiles.ts";
import { sha256 } from "../common/files.ts";
import { timeStamp } from "../common/text.ts";
import { MANIFEST_LOCK, type WikiFileLock } from "./WikiFileLock.ts";
import type { WikiLayout } from "./WikiLayout.ts";

export interface WikiManifestEntry {
  sha256: string;
  size: number;
  lastIngested: string;
}

/** The entries of the files, by their paths from the knowledge root. */
export type WikiManifest = Record<string, WikiManifestEntry>;

/** Keeps the digest of every file in `.raw/`. By these digests an import recognises files that were imported before. */
export class WikiManifestStore {
  readonly #layout: WikiLayout;
  readonly #lock: WikiFileLock;

  constructor(layout: WikiLayout, lock: WikiFileLock) {
    this.#layout = layout;
    this.#lock = lock;
  }

  read(): Promise<WikiManifest> {
    return this.#lock.run(MANIFEST_LOCK, () => this.#load());
  }

  async track(files: readonly string[]): Promise<void> {
    const entries: WikiManifest = {};
    for (const file of files) {
      const path = this.#layout.relativeToRoot(resolve(file));
      if (!path.startsWith(".raw/")) throw new Error("Manifest 只追踪 .raw/ 下的原始资料");
      const bytes = await readFile(file);
      entries[path] = { sha256: sha256(bytes), size: bytes.length, lastIngested: new Date().toISOString() };
    }
    await this.add(entries);
  }

  add(entries: WikiManifest): Promise<void> {
    return this.#lock.run(MANIFEST_LOCK, async () => this.#save({ ...(await this.#load()), ...entries }));
  }

  /** Forgets a file, or everything below a folder. Returns the entries that were removed. */
  remove(path: string): Promise<WikiManifest> {
    return this.#lock.run(MANIFEST_LOCK, async () => {
      const { removed = [], kept = [] } = Object.groupBy(Object.entries(await this.#load()), ([key]) =>
        key === path || key.startsWith(`${path}/`) ? "removed" : "kept",
      );
      if (removed.length > 0) await this.#save(Object.fromEntries(kept));
      return Object.fromEntries(removed);
    });
  }

  /** A damaged manifest must not block imports. It is set aside, and files that were imported before count as new. */
  async #load(): Promise<WikiManifest> {
    const { manifest } = this.#layout;
    try {
      const value = await readJsonFile(manifest);
      if (value === undefined) return {};
      if (!isRecord(value)) throw new SyntaxError("not a list of files");
      const entries = Object.entries(value);
      return Object.fromEntries(entries.filter(([, entry]) => isRecord(entry))) as WikiManifest;
    } catch (error) {
      if (!(error instanceof SyntaxError)) throw error;
      const backup = `${manifest}.corrupt-${timeStamp()}`;
      await rename(manifest, backup).catch(() => {});
      log("wiki", `manifest 解析失败，已备份到 ${backup} 并以空清单继续：${messageOf(error)}`);
      return {};
    }
  }

  #save(entries: WikiManifest): Promise<void> {
    return replaceFile(this.#layout.manifest, `${JSON.stringify(entries, null, 2)}\n`);
  }
}
