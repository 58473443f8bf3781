/*
 * Resolves command names and search paths for child processes against the unpacked runtimes. Both
 * public methods rely on `#availableStatus`, which waits for the unpacking and turns a failure
 * into `undefined`. Without runtimes, the environment still passes through `ManagedPython`, and a
 * command that nothing else resolves goes back to the caller. On macOS, Python, pip and uv are
 * looked up through `ManagedPython` before the runtimes are consulted.
 */
import { existsSync } from "node:fs";
import { dirname, isAbsolute, join } from "node:path";
import type { Environment } from "../../desktop/system/runProcess.ts";
import { log } from "../log.ts";
import type { ManagedPython } from "./ManagedPython.ts";
import type { PreinstallRuntimeStatus, PreinstallRuntimes } from "./PreinstallRuntimes.ts";
import type { Machine, RuntimeId } from "./runtimeSpecs.ts";
import { missingFromPath, normalizePathEnv, prependPath } from "./searchPath.ts";

const NODE_NAMES = ["node.exe", "bin/node"];
/**
 * Names are compared after lower-casing, so they must be in lower case here. The executables are
 * passed on in order of preference, which is why "python3" has a row of its own: it puts
 * `bin/python3` first.
 */
const COMMANDS: { names: string[]; runtime: RuntimeId; executables: string[] }[] = [
  { names: ["node", "node.exe"], runtime: "node", executables: NODE_NAMES },
  {
    names: ["python", "python.exe"],
    runtime: "python",
    executables: ["python.exe", "bin/python3", "bin/python"],
  },
  { names: ["python3"], runtime: "python", executables: ["bin/python3", "python.exe", "bin/python"] },
  { names: ["git", "git.exe"], runtime: "git", executables: ["cmd/git.exe", "bin/git.exe", "bin/git"] },
  { names: ["zip", "zip.exe"], runtime: "zip", executables: ["zip.exe", "bin/zip"] },
];
const MAC_PYTHON_NAMES = ["python", "python3", "python3.12", "pip", "pip3"];

interface ResolvedCommand {
  command: string;
  args: string[];
}

/** Lets child processes find the runtimes that ship with the program, unless these could not be unpacked. */
export class RuntimeCommands {
  readonly #runtimes: PreinstallRuntimes;
  readonly #python: ManagedPython;
  readonly #machine: Machine;

  constructor(runtimes: PreinstallRuntimes, python: ManagedPython, machine: Machine) {
    this.#runtimes = runtimes;
    this.#python = python;
    this.#machine = machine;
  }

  /** Environment variables for a child process, with the runtimes first on the search path. Never fails. */
  async getPreinstallEnv(base: Environment = this.#machine.env): Promise<Environment> {
    const { platform } = this.#machine;
    const status = await this.#availableStatus();
    const env = normalizePathEnv(base, platform);
    if (!status) return this.#python.getManagedPythonEnvironment(env);
    // A folder that is already on the search path keeps its place there and is not moved to the
    // front.
    const folders = missingFromPath(env, this.#collectRuntimePathDirs(status), platform);
    return this.#python.getManagedPythonEnvironment({
      ...prependPath(env, folders, platform),
      TAVO_PREINSTALL_RUNTIME: status.installRoot,
    });
  }

  /**
   * Turns the name of a command, such as "npx", into the path of the runtime's own program. Fails only on macOS, when
   * no Python can be had.
   */
  async resolvePreinstallCommandWithArgs(given: string, args: string[]): Promise<ResolvedCommand> {
    // Trimming comes first, so that ` "Git" ` loses its spaces and then its quotes. A quote
    // without a partner stays.
    const command = given.trim().replace(/^"(.*)"$/s, "$1");
    if (!command) return { command: given, args };
    // An absolute path that no longer exists goes on by its file name: `C:\gone\zip.exe` becomes
    // `zip.exe` and can be answered by the runtimes. A relative path is reduced in the same way,
    // even if it exists.
    if (isAbsolute(command) && existsSync(command)) return { command, args };
    const name = command.replace(/^.*[\\/]/s, "").toLowerCase();
    const onMac = this.#machine.platform === "darwin" ? await this.#resolveOnMac(name, args) : undefined;
    return onMac ?? (await this.#resolveInRuntimes(name, args)) ?? { command, args };
  }

  async #resolveOnMac(name: string, args: string[]): Promise<ResolvedCommand | undefined> {
    const tool = (name === "uv" || name === "uvx") && this.#python.bundledTool(name);
    if (tool) return { command: tool, args };
    if (!MAC_PYTHON_NAMES.includes(name)) return undefined;
    // pip is started as a module of the Python that was found: `pip3 install x` becomes `python -m
    // pip install x`. If there is no Python, the result is empty and the caller tries the runtimes
    // next.
    const requirePip = name.startsWith("pip");
    const python = await this.#python.ensurePythonRuntime({ requirePip });
    return python && { command: python.pythonExecutable, args: requirePip ? ["-m", "pip", ...args] : args };
  }

  async #resolveInRuntimes(name: string, args: string[]): Promise<ResolvedCommand | undefined> {
    const status = await this.#availableStatus();
    if (!status) return undefined;
    const find = (id: RuntimeId, names: string[], fallsBack = true) =>
      this.#runtimes.findRuntimeExecutable(status, id, names, fallsBack);
    const [, packageTool] = /^(npm|npx)(\.cmd)?$/.exec(name) ?? [];
    // npm and npx run as scripts under the runtime's own Node, with the script path ahead of the
    // caller's arguments. Both files must be found, or the command stays as it was.
    if (packageTool) {
      const node = await find("node", NODE_NAMES);
      const script = await find("node", [`node_modules/npm/bin/${packageTool}-cli.js`], false);
      return node && script ? { command: node, args: [script, ...args] } : undefined;
    }
    const row = COMMANDS.find(({ names }) => names.includes(name));
    const command = row && (await find(row.runtime, row.executables));
    return command ? { command, args } : undefined;
  }

  async #availableStatus(): Promise<PreinstallRuntimeStatus | undefined> {
    try {
      const status = await this.#runtimes.ensurePreinstallRuntime();
      return status.available ? status : undefined;
    } catch (error) {
      log("runtimes", "The runtimes could not be unpacked:", error);
      return undefined;
    }
  }

  #collectRuntimePathDirs({ runtimes }: PreinstallRuntimeStatus): string[] {
    const ofNode = [".bin", "npm/bin", "corepack/shims"];
    if (this.#machine.platform === "win32") ofNode.push("corepack/shims/nodewin");
    // A Node at `/r/node/bin/node` yields `/r/node/bin`, then `/r/node/bin/node_modules/.bin` and
    // the other tool folders. Whether these exist is not checked here. A runtime without an
    // executable adds nothing.
    return runtimes.flatMap(({ id, executable }) => {
      if (!executable) return [];
      const folder = dirname(executable);
      return [folder, ...(id === "node" ? ofNode.map((path) => join(folder, "node_modules", path)) : [])];
    });
  }
}
