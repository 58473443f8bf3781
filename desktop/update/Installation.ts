import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import compare from "semver/functions/compare.js";
import { Failure } from "../../shared/failures/Failure.ts";
import { freeBytesOf } from "../system/freeBytesOf.ts";
import { renameWhenFree } from "../system/renameWhenFree.mjs";
import { runProcess, systemTar } from "../system/runProcess.ts";
import { parseVersion, type Release } from "./UpdateFeed.ts";

const INCOMING = ".incoming-";
/** Free bytes needed for each byte of the archive: for the archive itself and its unpacked content. */
const ROOM_FOR_EACH_BYTE = 4;
const UNPACK_LIMIT_MS = 15 * 60_000;

const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });

/**
 * The folder in which the program is installed. It has a folder `versions/<version>/` for each version, and a file
 * `current` that tells the launcher which one to start.
 *
 * A version's folder is always complete, even if the program is killed meanwhile, because it appears and disappears by
 * a single rename.
 */
export class Installation {
  readonly root: string;
  readonly runningVersion: string;
  readonly #versions: string;

  constructor(runningFolder: string) {
    this.#versions = dirname(runningFolder);
    this.root = dirname(this.#versions);
    this.runningVersion = basename(runningFolder);
  }

  has(version: string): boolean {
    return existsSync(join(this.#versions, version));
  }

  /** Unpacks a new version into its folder. `fetchArchive` has to write the verified archive to the given path. */
  async add(
    { version, size }: Pick<Release, "version" | "size">,
    fetchArchive: (path: string) => Promise<void>,
  ): Promise<void> {
    const [free, needed] = [freeBytesOf(this.root), size * ROOM_FOR_EACH_BYTE];
    if (free > 0 && free < needed) {
      throw new Failure("files.tooLittleRoom", { megabytes: Math.ceil(needed / 2 ** 20) });
    }
    const incoming = await mkdtemp(join(this.#versions, INCOMING));
    try {
      const [archive, unpacked] = [join(incoming, "archive.tar.gz"), join(incoming, "unpacked")];
      await fetchArchive(archive);
      await mkdir(unpacked);
      await runProcess(systemTar(), ["-xzf", archive, "--no-same-owner", "-C", unpacked], {
        timeoutMs: UNPACK_LIMIT_MS,
      });
      const stated = JSON.parse(await readFile(join(unpacked, "package.json"), "utf8")).version;
      if (parseVersion(stated) !== version) throw new Error(`The update holds ${stated}, not ${version}`);
      await renameWhenFree(unpacked, join(this.#versions, version));
    } finally {
      // If some files can't be deleted now, `sweep` deletes them at the next start.
      await remove(incoming).catch(() => {});
    }
  }

  /** Makes the launcher start this version from now on. */
  async activate(version: string): Promise<void> {
    const next = join(this.root, "current.next");
    await writeFile(next, `${version}\n`, { flush: true });
    await renameWhenFree(next, join(this.root, "current"));
  }

  /**
   * Deletes old versions. The one before the running version is kept, because a headless agent may still run from it.
   * On Windows, an older version that still runs can't be deleted; the others are deleted anyway, and a later start
   * deletes that one.
   */
  async sweep(): Promise<void> {
    const names = await readdir(this.#versions);
    const current = (await readFile(join(this.root, "current"), "utf8")).trim();
    const older = names
      .filter((name) => parseVersion(name) && compare(name, this.runningVersion) < 0)
      .sort(compare)
      .slice(0, -1)
      .filter((name) => name !== current);
    const failures: unknown[] = [];
    for (const name of [...names.filter((name) => name.startsWith(INCOMING)), ...older]) {
      await this.#discard(name).catch((error) => failures.push(error));
    }
    await remove(join(this.root, "current.next"));
    if (failures.length > 0) throw failures[0];
  }

  async #discard(name: string): Promise<void> {
    const leftover = join(this.#versions, name.startsWith(INCOMING) ? name : INCOMING + name);
    if (!name.startsWith(INCOMING)) await rename(join(this.#versions, name), leftover);
    await remove(leftover);
  }
}
