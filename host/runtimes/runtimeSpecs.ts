import type { Environment } from "../../desktop/system/runProcess.ts";

/** The computer that the runtimes are for. */
export interface Machine {
  platform: NodeJS.Platform;
  arch: string;
  env: Environment;
}

export type RuntimeId = "node" | "python" | "git" | "zip";

export interface RuntimeSpec {
  id: RuntimeId;
  /** The runtime's folder, below that of all runtimes. */
  targetDir: string;
  /** Where the runtime's program may lie in its folder, the most preferred path first. */
  executableNames: string[];
  archivePatterns: RegExp[];
  /** The shipped file is the program itself, so it is copied and not unpacked. */
  directFile?: boolean;
}

export const RUNTIME_SPECS: RuntimeSpec[] = [
  {
    id: "node",
    targetDir: "node",
    executableNames: ["node.exe", "bin/node"],
    archivePatterns: [/^node-v.+\.(zip|tar\.gz)$/i],
  },
  {
    id: "python",
    targetDir: "python",
    executableNames: ["python.exe", "bin/python3", "bin/python"],
    archivePatterns: [/^python-.+\.(zip|tar\.gz)$/i],
  },
  {
    id: "git",
    targetDir: "git",
    executableNames: ["cmd/git.exe", "bin/git.exe", "bin/git"],
    archivePatterns: [/^PortableGit-.+-64-bit\.7z\.exe$/i],
  },
  {
    id: "zip",
    targetDir: "zip",
    executableNames: ["zip.exe", "bin/zip"],
    archivePatterns: [/^zip\.exe$/i],
    directFile: true,
  },
];

/** Whether this computer needs a file of the pre-install folder, which may hold files for several systems. */
export function sourceMatchesCurrentPlatform(name: string, spec: RuntimeSpec, machine: Machine): boolean {
  if (!spec.archivePatterns.some((pattern) => pattern.test(name))) return false;
  const { platform, arch } = machine;
  const isWindows = platform === "win32";
  const [, system, processor] = /^node-v.+-(win|darwin|linux)-(\w+)\./.exec(name.toLowerCase()) ?? [];
  if (system) return system === (isWindows ? "win" : platform) && processor === arch;
  if (/-embed-amd64\.zip$|-64-bit\.7z\.exe$/i.test(name)) return isWindows && arch === "x64";
  return spec.id !== "zip" || isWindows;
}

export function executableNamesForCurrentPlatform(names: string[], { platform }: Machine): string[] {
  const fitting = names.filter((name) => platform === "win32" || !/\.(exe|cmd)$/i.test(name));
  return fitting.length > 0 ? fitting : names;
}
