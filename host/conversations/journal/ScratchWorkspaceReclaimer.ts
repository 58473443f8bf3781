import { lstat, readdir, rmdir } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { isAutoCreatedScratchWorkspace, workspaceIdentity } from "../../../shared/workspacePaths.ts";

/** Removes the folder that was made for a conversation, when nobody has put anything into it. */
export class ScratchWorkspaceReclaimer {
  readonly #workspaces: string;

  constructor(homeStateDirectory: string) {
    this.#workspaces = resolve(homeStateDirectory, "workspace");
  }

  /** Gives whether the folder was deleted. `inUse` names the workspaces that something still refers to. */
  async reclaim(workspacePath: string, inUse: Iterable<string>): Promise<boolean> {
    if (!isAutoCreatedScratchWorkspace(workspacePath) || /(^|[\\/])\.\.([\\/]|$)/.test(workspacePath)) {
      return false;
    }
    const folder = resolve(workspacePath);
    if (dirname(folder) !== this.#workspaces) return false;
    const identity = workspaceIdentity(folder);
    for (const path of inUse) if (workspaceIdentity(resolve(path)) === identity) return false;

    const folders = await emptyTree(folder);
    // From the bottom up and only while empty: a file may have appeared since.
    for (const empty of folders.reverse()) await rmdir(empty);
    return folders.length > 0;
  }
}

/** The folder and all below it, parents first; none when it holds anything but folders. */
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
