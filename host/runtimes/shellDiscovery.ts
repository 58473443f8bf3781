import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { type Environment, runProcess } from "../../desktop/system/runProcess.ts";
import type { RuntimeSettings } from "../../runtime/resources/RuntimeSettings.ts";
import { programsOnPath } from "../../runtime/tools/programsOnPath.ts";
import type { PreinstallRuntimes } from "./PreinstallRuntimes.ts";
import type { RuntimeCommands } from "./RuntimeCommands.ts";
import type { Machine } from "./runtimeSpecs.ts";

/** It starts a Linux that knows none of the paths that the agent works with. */
const WSL_BASH = /[\\/](System32|Sysnative|WindowsApps)[\\/]bash(\.exe)?$/i;

export interface ShellDiscovery {
  machine: Machine;
  runtimes: PreinstallRuntimes;
  commands: RuntimeCommands;
}

/** Gives the host's own environment the runtimes, and on Windows finds the agent a bash. */
export async function initRuntimeShellPath(
  { machine, runtimes, commands }: ShellDiscovery,
  settings: RuntimeSettings,
): Promise<void> {
  Object.assign(machine.env, await commands.getPreinstallEnv());
  if (machine.platform === "darwin") await silenceStubs(machine.env);
  if (machine.platform !== "win32") return;
  const stored = await settings.shellPath();
  if (stored && existsSync(stored)) return;
  const bash = (await runtimes.getBundledGitBashPath()) ?? (await findInstalledBash(machine.env));
  // Without one, sessions take the program's own.
  await settings.setShellPath(bash);
}

/**
 * Without Apple's developer tools, `python3`, `git` and others are stubs that open a dialog, which offers to install them.
 * Where they are told to look in a certain folder, and it does not exist, they fail at once.
 */
async function silenceStubs(env: Environment): Promise<void> {
  await runProcess("xcode-select", ["-p"], { env }).catch(() => {
    env.DEVELOPER_DIR = "/none";
  });
}

async function findInstalledBash(env: Environment): Promise<string | undefined> {
  const standard = standardGitBashCandidates(env).find((path) => existsSync(path));
  if (standard) return standard;
  // npm has a script beside each program of its packages, which can't be started as one.
  const bash = (await programsOnPath("bash.exe", env)).filter((path) => !WSL_BASH.test(path));
  // Git for Windows, wherever it was installed, puts its git on the search path and not its bash.
  const besideGit = (await programsOnPath("git", env)).map((git) =>
    join(dirname(git), "..", "bin", "bash.exe"),
  );
  return [...bash, ...besideGit].find((path) => existsSync(path));
}

function standardGitBashCandidates(env: Environment): string[] {
  return [env.ProgramFiles, env["ProgramFiles(x86)"]].flatMap((folder) =>
    folder ? join(folder, "Git", "bin", "bash.exe") : [],
  );
}
