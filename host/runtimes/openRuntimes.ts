/*
 * Builds the objects behind the runtimes and connects them. The unpacked runtimes and the managed
 * Python get separate folders below the data directory but share one source folder, which is null
 * if none is found. All of them receive the same `machine` object, so a change to its environment
 * is seen through each reference.
 */
import { statSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Build } from "../build.ts";
import { ManagedPython, type ManagedPythonOptions } from "./ManagedPython.ts";
import { PreinstallRuntimes } from "./PreinstallRuntimes.ts";
import { RuntimeCommands } from "./RuntimeCommands.ts";
import type { ShellDiscovery } from "./shellDiscovery.ts";

type Program = Pick<Build, "installed" | "program" | "resources">;

interface RuntimesOptions extends Omit<ManagedPythonOptions, "managedRoot" | "sourceDir"> {
  build: Program;
  dataDirectory: string;
}

export function openRuntimes({ build, dataDirectory, ...options }: RuntimesOptions): ShellDiscovery {
  const { machine } = options;
  const sourceDir = bundledPreinstallDir(build, machine.platform);
  const runtimes = new PreinstallRuntimes(sourceDir, join(dataDirectory, "runtimes"), machine);
  const managedRoot = join(dataDirectory, "managed-python");
  const python = new ManagedPython({ ...options, sourceDir, managedRoot });
  return { machine, runtimes, commands: new RuntimeCommands(runtimes, python, machine) };
}

/**
 * The folder with the runtimes that ship with the program. What lies there is run, so an installed build accepts only
 * the one among its own resources.
 */
function bundledPreinstallDir({ installed, program, resources }: Program, platform: string): string | null {
  const name = platform === "darwin" ? "pre-install-mac" : "pre-install";
  // The order matters, since the first match wins. A build that is not installed also looks in the
  // working directory and beside the program.
  const places = installed ? [resources] : [resources, process.cwd(), dirname(program)];
  const folders = places.map((place) => join(place, name));
  // A plain file of that name doesn't count, and a missing path gives undefined instead of
  // throwing.
  return folders.find((folder) => statSync(folder, { throwIfNoEntry: false })?.isDirectory()) ?? null;
}
