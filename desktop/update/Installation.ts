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
/** An archive takes its own room and that of its content. */
const ROOM_FOR_EACH_BYTE = 4;
const UNPACK_LIMIT_MS = 15 * 60_000;

const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });

/**
 * The program's folder: `versions/<version>/`, and the file `current`, which tells the launcher which to start.
 * A folder that bears a version's name is whole, whenever the program is killed: it comes and goes by one rename.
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

  /** `fetchArchive` writes the version's checked archive to the path that it is given. */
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
      // Files that can't be deleted now are deleted at the next start.
      await remove(incoming).catch(() => {});
    }
  }

  /** From now on the launcher starts this version. */
  async activate(version: string): Promise<void> {
    const next = join(this.root, "current.next");
    await writeFile(next, `${version}\n`, { flush: true });
    await renameWhenFree(next, join(this.root, "current"));
  }

  /**
   * The version before the running one stays: a headless agent may still run from it. Windows also keeps an older one that
   * still runs; it must not keep the others, and a later start removes it.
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
