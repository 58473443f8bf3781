import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import { type Environment, runProcess } from "../../desktop/system/runProcess.ts";
import type { RuntimeSettings } from "../../runtime/resources/RuntimeSettings.ts";
import { programsOnPath } from "../../runtime/tools/programsOnPath.ts";
import type { PreinstallRuntimes } from "./PreinstallRuntimes.ts";
import type { RuntimeCommands } from "./RuntimeCommands.ts";
import type { Machine } from "./runtimeSpecs.ts";

/** The bash that comes with Windows. It starts a Linux in which the paths that the agent uses don't exist. */
const WSL_BASH = /[\\/](System32|Sysnative|WindowsApps)[\\/]bash(\.exe)?$/i;

export interface ShellDiscovery {
  machine: Machine;
  runtimes: PreinstallRuntimes;
  commands: RuntimeCommands;
}

/** Puts the runtimes on the host's own search path. On Windows, also finds a bash for the agent's commands. */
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
  // If no bash was found, sessions use the one that ships with the program.
  await settings.setShellPath(bash);
}

/**
 * Without Apple's developer tools, `python3`, `git` and others are stubs, which open a dialog that offers to install
 * the tools. If `DEVELOPER_DIR` names a folder that does not exist, they fail at once instead.
 */
async function silenceStubs(env: Environment): Promise<void> {
  await runProcess("xcode-select", ["-p"], { env }).catch(() => {
    env.DEVELOPER_DIR = "/none";
  });
}

async function findInstalledBash(env: Environment): Promise<string | undefined> {
  const standard = standardGitBashCandidates(env).find((path) => existsSync(path));
  if (standard) return standard;
  // Asks for "bash.exe", not for "bash": npm puts a script of that name on the search path, which can't be started as a
  // program.
  const bash = (await programsOnPath("bash.exe", env)).filter((path) => !WSL_BASH.test(path));
  // Git for Windows puts only `git` on the search path. Its bash lies in a folder beside that.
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
