import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { Question } from "../../desktop/system/questionBox.ts";
import { type Environment, runProcess } from "../../desktop/system/runProcess.ts";
import type { PythonProgress } from "../../shared/pythonProgress.ts";
import { messageOf } from "../api/ApiFailure.ts";
import { findSystemPython, type PythonRuntime } from "./findSystemPython.ts";
import type { Machine } from "./runtimeSpecs.ts";
import { prependPath } from "./searchPath.ts";
import { removeFolder } from "./unpackers.ts";

const PYTHON_VERSION = "3.12.11";
/** Version of uv, the installer for Python that the maker puts into the pre-install folder. */
const UV_VERSION = "0.8.22";
const INSTALL_TIMEOUT_MS = 10 * 60_000;

export interface ManagedPythonOptions {
  managedRoot: string;
  /** The pre-install folder, in which uv lies; null when there is none. */
  sourceDir: string | null;
  machine: Machine;
  /** Asks the user whether Python may be downloaded. Undefined where there is no desktop on which to ask. */
  ask: ((question: Question) => Promise<boolean>) | undefined;
  publish: (progress: PythonProgress) => void;
  pythonVersion?: string;
}

/**
 * Python on macOS: the system's own if its version fits. Otherwise a separate one, which is downloaded once the user
 * has agreed.
 */
export class ManagedPython {
  readonly #options: ManagedPythonOptions;
  readonly #version: string;
  readonly #pythonInstallDir: string;
  readonly #virtualEnvironmentDir: string;
  readonly #executable: string;
  #downloadDeclined = false;
  #installPromise: Promise<PythonRuntime> | undefined;

  constructor(options: ManagedPythonOptions) {
    this.#options = options;
    this.#version = options.pythonVersion ?? PYTHON_VERSION;
    this.#pythonInstallDir = join(options.managedRoot, "python");
    this.#virtualEnvironmentDir = join(options.managedRoot, "venv");
    this.#executable = join(this.#virtualEnvironmentDir, "bin", "python");
  }

  /** The path of "uv" or "uvx" in the pre-install folder; undefined if it isn't there. */
  bundledTool(name: string): string | undefined {
    const { sourceDir, machine } = this.#options;
    const path = sourceDir && join(sourceDir, `uv-darwin-${machine.arch}`, name);
    return path && existsSync(path) ? path : undefined;
  }

  /**
   * Finds a Python, or installs one. Undefined when the system has no suitable one and uv is missing, which would
   * install it.
   */
  async ensurePythonRuntime({ requirePip = false } = {}): Promise<PythonRuntime | undefined> {
    const system = await findSystemPython(requirePip, this.#options.machine);
    if (system) return system;
    if (await this.#healthyManagedPython()) return this.#existingManagedRuntime();
    const uv = this.bundledTool("uv");
    if (!uv) return undefined;
    if (this.#downloadDeclined) {
      throw new Error("未检测到兼容的系统 Python，且本次运行已取消下载 TavoAgent 独立环境。");
    }
    this.#installPromise ??= this.#askAndInstall(requirePip, uv).catch((error) => {
      this.#installPromise = undefined;
      throw error;
    });
    return this.#installPromise;
  }

  getManagedPythonEnvironment(base: Environment = this.#options.machine.env): Environment {
    if (!existsSync(this.#executable)) return { ...base };
    return {
      ...prependPath(this.#uvEnvironment(base), [dirname(this.#executable)], this.#options.machine.platform),
      VIRTUAL_ENV: this.#virtualEnvironmentDir,
      TAVO_MANAGED_PYTHON: this.#executable,
    };
  }

  async #askAndInstall(requirePip: boolean, uv: string): Promise<PythonRuntime> {
    const reason = requirePip
      ? "未检测到同时具备 pip 的兼容系统 Python（需要 Python 3.10–3.14）。"
      : "未检测到兼容的系统 Python（需要 Python 3.10–3.14）。";
    if (!(await this.#requestDownloadConsent(reason))) {
      this.#downloadDeclined = true;
      throw new Error("用户取消下载 TavoAgent 独立 Python 环境。");
    }
    try {
      return await this.#installManagedPython(uv);
    } catch (error) {
      // Removes what is half installed: as soon as the interpreter exists, every child process would get this Python
      // first on its search path.
      await removeFolder(this.#virtualEnvironmentDir).catch(() => {});
      this.#options.publish({ phase: "error", message: `Python 运行环境安装失败：${messageOf(error)}` });
      throw error;
    }
  }

  async #requestDownloadConsent(reason: string): Promise<boolean> {
    const answer = this.#options.ask?.({
      title: "需要 Python 运行环境",
      message: reason,
      detail: `是否下载 TavoAgent 独立 Python ${this.#version}？首次下载需要联网，约占 30 MB 流量和 100 MB 磁盘空间，之后可离线复用。`,
      accept: "下载并安装",
      refuse: "取消",
    });
    return (await answer?.catch(() => false)) ?? false;
  }

  async #installManagedPython(uv: string): Promise<PythonRuntime> {
    const { managedRoot, machine, publish } = this.#options;
    const version = this.#version;
    publish({ phase: "checking", message: "已确认下载，准备 TavoAgent 独立 Python 环境…" });
    await mkdir(managedRoot, { recursive: true });
    await runProcess(uv, ["--version"]);
    const env = this.#uvEnvironment(machine.env);
    const runUv = (...args: string[]) =>
      runProcess(uv, ["--no-config", ...args], { env, timeoutMs: INSTALL_TIMEOUT_MS });

    publish({ phase: "downloading", message: `正在下载 Python ${version}…` });
    await runUv("python", "install", version, "--install-dir", this.#pythonInstallDir);

    publish({ phase: "creating-environment", message: "正在创建 TavoAgent 独立 Python 环境…" });
    await removeFolder(this.#virtualEnvironmentDir);
    await runUv("venv", this.#virtualEnvironmentDir, "--python", version, "--seed");
    if (!(await this.#healthyManagedPython())) {
      throw new Error("Python 下载完成，但健康检查失败。请检查网络后重试。");
    }

    const record = {
      pythonVersion: version,
      uvVersion: UV_VERSION,
      platform: machine.platform,
      arch: machine.arch,
      installedAt: new Date().toISOString(),
    };
    await writeFile(join(managedRoot, "runtime.json"), JSON.stringify(record, null, 2));
    publish({ phase: "ready", message: `Python ${version} 安装完成。` });
    return this.#existingManagedRuntime();
  }

  async #healthyManagedPython(): Promise<boolean> {
    try {
      const program = "import sys; print('.'.join(map(str, sys.version_info[:3])))";
      if ((await runProcess(this.#executable, ["-c", program])).stdout !== this.#version) return false;
      await runProcess(this.#executable, ["-m", "pip", "--version"]);
      return true;
    } catch {
      return false;
    }
  }

  #existingManagedRuntime(): PythonRuntime {
    return {
      pythonExecutable: this.#executable,
      environment: this.getManagedPythonEnvironment(),
      root: this.#options.managedRoot,
      version: this.#version,
      source: "managed",
    };
  }

  /** Variables that make uv keep everything it downloads below `managedRoot`. */
  #uvEnvironment(base: Environment): Environment {
    const { managedRoot } = this.#options;
    return {
      ...base,
      UV_PYTHON_INSTALL_DIR: this.#pythonInstallDir,
      UV_PYTHON_BIN_DIR: join(managedRoot, "bin"),
      UV_CACHE_DIR: join(managedRoot, "cache"),
    };
  }
}
