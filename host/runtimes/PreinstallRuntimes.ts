import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { whileFileLocked } from "../storage/withFileLock.ts";
import { findExecutable, firstFile, isFile } from "./findExecutable.ts";
import {
  executableNamesForCurrentPlatform,
  type Machine,
  RUNTIME_SPECS,
  type RuntimeId,
  type RuntimeSpec,
  sourceMatchesCurrentPlatform,
} from "./runtimeSpecs.ts";
import { removeFolder, unpackRuntime } from "./unpackers.ts";

interface PreinstallRuntime {
  id: RuntimeId;
  /**
   * The archive from which the runtime was unpacked. If that was done at an earlier start: the pre-install folder, or
   * "installed" when there is no such folder.
   */
  source: string;
  installDir: string;
  executable: string | null;
}

export interface PreinstallRuntimeStatus {
  /** Whether any runtime has an executable. */
  available: boolean;
  sourceDir: string | null;
  installRoot: string;
  version: string;
  runtimes: PreinstallRuntime[];
}

/** Unpacks the runtimes that ship with the program, such as Node.js and Git. Each version is unpacked only once. */
export class PreinstallRuntimes {
  readonly #sourceDir: string | null;
  readonly #root: string;
  readonly #machine: Machine;
  #status: Promise<PreinstallRuntimeStatus> | undefined;

  constructor(sourceDir: string | null, root: string, machine: Machine) {
    this.#sourceDir = sourceDir;
    this.#root = root;
    this.#machine = machine;
  }

  /**
   * Unpacks the runtimes at the first call, if that is still to be done. After a failure, the next call tries again.
   */
  ensurePreinstallRuntime(): Promise<PreinstallRuntimeStatus> {
    this.#status ??= this.#ensurePreinstallRuntimeFresh().catch((error) => {
      this.#status = undefined;
      throw error;
    });
    return this.#status;
  }

  async findRuntimeExecutable(
    { runtimes }: PreinstallRuntimeStatus,
    id: RuntimeId,
    names: string[],
    fallsBack: boolean,
  ): Promise<string | null> {
    const runtime = runtimes.find((each) => each.id === id);
    if (!runtime) return null;
    return (await this.#search(runtime.installDir, names)) ?? (fallsBack ? runtime.executable : null);
  }

  async getBundledGitBashPath(): Promise<string | null> {
    const status = await this.ensurePreinstallRuntime().catch(() => undefined);
    const git = status?.available && status.runtimes.find(({ id }) => id === "git");
    const names = ["bin/bash.exe", "usr/bin/bash.exe", "bin/bash"];
    return git ? firstFile(names.map((name) => join(git.installDir, name))) : null;
  }

  async #ensurePreinstallRuntimeFresh(): Promise<PreinstallRuntimeStatus> {
    const sourceDir = this.#sourceDir;
    const version = sourceDir ? await this.#readVersion(sourceDir) : "none";
    const runtimes = sourceDir
      ? // Unpacks under a lock, since another process that runs the agent in headless mode may be doing the same.
        await whileFileLocked(`${this.#root}.lock`, () => this.#install(sourceDir, version))
      : await this.#detectInstalledRuntimes();
    const available = runtimes.some(({ executable }) => executable);
    return { available, sourceDir, installRoot: this.#root, version, runtimes };
  }

  async #install(sourceDir: string, version: string): Promise<PreinstallRuntime[]> {
    const manifestPath = join(this.#root, "manifest.json");
    const before = await readFile(manifestPath, "utf8")
      .then((text) => JSON.parse(text).version)
      .catch(() => undefined);
    if (before && version !== "unknown" && before !== version) await removeFolder(this.#root);
    await mkdir(this.#root, { recursive: true });
    const runtimes: PreinstallRuntime[] = [];
    for (const spec of RUNTIME_SPECS) {
      const runtime = await this.#ensureRuntime(sourceDir, spec);
      if (runtime) runtimes.push(runtime);
    }
    const manifest = {
      version,
      platform: this.#platformKey,
      sourceDir,
      installedAt: new Date().toISOString(),
      runtimes: runtimes.map(({ id, source, executable }) => ({ id, source: basename(source), executable })),
    };
    await writeFile(manifestPath, JSON.stringify(manifest, null, 2));
    return runtimes;
  }

  get #platformKey(): string {
    return `${this.#machine.platform}-${this.#machine.arch}`;
  }

  async #readVersion(sourceDir: string): Promise<string> {
    const { platform, arch } = this.#machine;
    for (const key of [this.#platformKey, ...(platform === "win32" ? [`win-${arch}`] : [])]) {
      const text = await readFile(join(sourceDir, `${key}.version`), "utf8").catch(() => undefined);
      if (text !== undefined) return text.trim() || "unknown";
    }
    return "unknown";
  }

  async #detectInstalledRuntimes(): Promise<PreinstallRuntime[]> {
    const found = await Promise.all(RUNTIME_SPECS.map((spec) => this.#inPlace(spec, "installed")));
    return found.filter((runtime) => runtime !== undefined);
  }

  async #ensureRuntime(sourceDir: string, spec: RuntimeSpec): Promise<PreinstallRuntime | undefined> {
    const inPlace = await this.#inPlace(spec, sourceDir);
    if (inPlace) return inPlace;
    const newest = (await readdir(sourceDir))
      .filter((name) => sourceMatchesCurrentPlatform(name, spec, this.#machine))
      .sort((a, b) => a.localeCompare(b, "en", { numeric: true }))
      .at(-1);
    if (!newest) return undefined;
    const [source, installDir] = [join(sourceDir, newest), join(this.#root, spec.targetDir)];
    await unpackRuntime(source, installDir, spec);
    const executable = await this.#search(installDir, spec.executableNames);
    return { id: spec.id, source, installDir, executable };
  }

  async #inPlace(spec: RuntimeSpec, source: string): Promise<PreinstallRuntime | undefined> {
    const installDir = join(this.#root, spec.targetDir);
    const executable = await this.#search(installDir, spec.executableNames);
    if (!executable || (spec.id === "node" && !(await this.#hasBundledNpmAndNpx(executable))))
      return undefined;
    return { id: spec.id, source, installDir, executable };
  }

  async #hasBundledNpmAndNpx(node: string): Promise<boolean> {
    const [ending, modules] = this.#machine.platform === "win32" ? [".cmd", "."] : ["", "../lib"];
    const files = ["npm", "npx"].flatMap((name) => [
      name + ending,
      `${modules}/node_modules/npm/bin/${name}-cli.js`,
    ]);
    return (await Promise.all(files.map((file) => isFile(join(dirname(node), file))))).every(Boolean);
  }

  #search(folder: string, names: string[]): Promise<string | null> {
    return findExecutable(folder, executableNamesForCurrentPlatform(names, this.#machine));
  }
}
