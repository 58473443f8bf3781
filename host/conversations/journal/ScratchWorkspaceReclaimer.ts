import { lstat, readdir, rmdir } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { isAutoCreatedScratchWorkspace, workspaceIdentity } from "../../../shared/workspacePaths.ts";

/** Deletes the working folder that the program has made for a conversation, if it holds no files. */
export class ScratchWorkspaceReclaimer {
  readonly #workspaces: string;

  constructor(homeStateDirectory: string) {
    this.#workspaces = resolve(homeStateDirectory, "workspace");
  }

  /** Returns whether the folder was deleted. `inUse` has the folders of all conversations and projects: these stay. */
  async reclaim(workspacePath: string, inUse: Iterable<string>): Promise<boolean> {
    if (!isAutoCreatedScratchWorkspace(workspacePath) || /(^|[\\/])\.\.([\\/]|$)/.test(workspacePath)) {
      return false;
    }
    const folder = resolve(workspacePath);
    if (dirname(folder) !== this.#workspaces) return false;
    const identity = workspaceIdentity(folder);
    for (const path of inUse) if (workspaceIdentity(resolve(path)) === identity) return false;

    const folders = await emptyTree(folder);
    // Innermost folders first, and each with `rmdir`, which fails if a file has appeared in it meanwhile.
    for (const empty of folders.reverse()) await rmdir(empty);
    return folders.length > 0;
  }
}

/** The folder and all folders below it, parents first. Empty if there is anything but folders in them. */
async function emptyTree(root: string): Promise<string[]> {
  if (!(await lstat(root)).isDirectory()) return [];
  const folders = [root];
  for (const folder of folders) {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      if (!entry.isDirectory()) return [];
      folders.push(join(folder, entry.name));
    }
  }
  return folders;
}
