import { existsSync } from "node:fs";
import { join } from "node:path";
import { type Environment, runProcess, windowsProgram } from "../../desktop/system/runProcess.ts";
import type { RuntimeSettings } from "../../runtime/resources/RuntimeSettings.ts";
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
  if (machine.platform !== "win32") return;
  const stored = await settings.shellPath();
  if (stored && existsSync(stored)) return;
  const bash = (await runtimes.getBundledGitBashPath()) ?? (await findInstalledBash(machine.env));
  if (bash) await settings.setShellPath(bash);
}

async function findInstalledBash(env: Environment): Promise<string | undefined> {
  const standard = standardGitBashCandidates(env).find((path) => existsSync(path));
  if (standard) return standard;
  const found = await runProcess(windowsProgram(env, "where.exe"), ["bash"], { env }).catch(() => undefined);
  return found?.stdout
    .split("\n")
    .map((line) => line.trim())
    .find((path) => !WSL_BASH.test(path) && existsSync(path));
}

function standardGitBashCandidates(env: Environment): string[] {
  return [env.ProgramFiles, env["ProgramFiles(x86)"]].flatMap((folder) =>
    folder ? join(folder, "Git", "bin", "bash.exe") : [],
  );
}
