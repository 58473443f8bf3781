import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { powerShell, runCommand } from "./command.ts";

export type UserFolder = "desktop" | "documents" | "downloads";

/** How each system names these folders. `name` is the folder's name if the system says nothing else. */
const folders = {
  desktop: { name: "Desktop", xdg: "XDG_DESKTOP_DIR", shell: "shell:Desktop" },
  documents: { name: "Documents", xdg: "XDG_DOCUMENTS_DIR", shell: "shell:Personal" },
  downloads: { name: "Downloads", xdg: "XDG_DOWNLOAD_DIR", shell: "shell:Downloads" },
} as const;

/** Returns the folder's path. The user may have moved it, and its name may depend on the system's language. */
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

/** Linux desktops store these paths as shell variables in a file. They are absolute or begin with `$HOME`. */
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
