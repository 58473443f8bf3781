import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { powerShell, runCommand } from "./command.ts";

export type UserFolder = "desktop" | "documents" | "downloads";

/** How each system calls the folder; `name` is what it is where nothing says otherwise. */
const folders = {
  desktop: { name: "Desktop", xdg: "XDG_DESKTOP_DIR", shell: "shell:Desktop" },
  documents: { name: "Documents", xdg: "XDG_DOCUMENTS_DIR", shell: "shell:Personal" },
  downloads: { name: "Downloads", xdg: "XDG_DOWNLOAD_DIR", shell: "shell:Downloads" },
} as const;

/** Where the user has this folder: it may be redirected, and its name depends on the system's language. */
export async function userFolder(folder: UserFolder): Promise<string> {
  const { name, xdg, shell } = folders[folder];
  let path: string | undefined;
  if (process.platform === "win32") path = await windowsFolder(shell);
  else if (process.platform === "linux") path = await configuredFolder(xdg);
  return path ?? join(homedir(), name);
}

async function windowsFolder(shell: string): Promise<string | undefined> {
  const script =
    "[Console]::Out.Write((New-Object -ComObject Shell.Application).NameSpace($env:FOLDER).Self.Path)";
  const result = await runCommand(powerShell(script, { FOLDER: shell }), 10_000);
  return result?.output || undefined;
}

/** Linux desktops write down the folders as shell variables, below the home folder or absolute. */
async function configuredFolder(variable: string): Promise<string | undefined> {
  const configuration = process.env.XDG_CONFIG_HOME || join(homedir(), ".config");
  try {
    const text = await readFile(join(configuration, "user-dirs.dirs"), "utf8");
    const value = text.match(new RegExp(`^\\s*${variable}="(.+)"`, "m"))?.[1];
    return value?.replace(/\\(.)/g, "$1").replace(/^\$HOME/, () => homedir());
  } catch {
    return undefined;
  }
}
