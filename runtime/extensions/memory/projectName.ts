import { readFileSync, renameSync, type Stats, statSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { hashOfPath } from "../../../shared/skills/skillFolders.ts";
import { isAutoCreatedScratchWorkspace } from "../../../shared/workspacePaths.ts";

/**
 * The name of the folder with a workspace's memory. It belongs to the workspace's repository, else to the workspace. The
 * home folder has none, and neither has a folder that was made for one conversation: no other would ever read it. Earlier
 * versions did keep notes for such folders, which are still read.
 */
export function resolveProjectName(
  projectsFolder: string,
  workspacePath: string,
  home: string,
): string | undefined {
  const workspace = resolve(workspacePath);
  if (isSame(workspace, home) || basename(workspace) === "") return undefined;
  const root = findGitRepoRoot(workspace);
  const repository = root === undefined || isSame(root, home) || basename(root) === "" ? workspace : root;
  const isThere = (name: string) => statOf(join(projectsFolder, name))?.isDirectory() === true;
  const hasMemory = (folder: string) => isThere(memoryName(folder)) || isThere(basename(folder));
  if (isAutoCreatedScratchWorkspace(workspace) && !hasMemory(workspace)) return undefined;
  // A subfolder may have a memory from before it became part of the repository: it keeps that.
  const project = !hasMemory(repository) && hasMemory(workspace) ? workspace : repository;
  const name = memoryName(project);
  const formerName = basename(project);
  if (isThere(name) || !isThere(formerName)) return name;
  // Several projects may have shared the folder of this name. The first that is opened takes it over.
  try {
    renameSync(join(projectsFolder, formerName), join(projectsFolder, name));
    return name;
  } catch {
    return formerName;
  }
}

/** Two customers can each have a folder "报价". */
function memoryName(folder: string): string {
  return `${basename(folder)}-${hashOfPath(folder)}`;
}

/** For a linked worktree, the folder of its main repository. */
function findGitRepoRoot(folder: string): string | undefined {
  const git = join(folder, ".git");
  const found = statOf(git);
  if (found?.isDirectory()) return folder;
  if (found?.isFile()) {
    const common = resolveWorktreeCommonDir(folder, git);
    if (common === undefined) return folder;
    return basename(common) === ".git" ? dirname(common) : common;
  }
  return dirname(folder) === folder ? undefined : findGitRepoRoot(dirname(folder));
}

/** Nothing for a submodule: that is a project of its own. */
function resolveWorktreeCommonDir(worktree: string, pointerFile: string): string | undefined {
  const pointed = /^gitdir:[ \t]*(\S.*)$/m.exec(textOf(pointerFile))?.[1];
  if (pointed === undefined) return undefined;
  const gitDirectory = resolve(worktree, pointed.trim());
  const common = textOf(join(gitDirectory, "commondir")).trim();
  if (common !== "") return resolve(gitDirectory, common);
  const parent = dirname(gitDirectory);
  return basename(parent) === "worktrees" ? dirname(parent) : undefined;
}

/** On Windows, letter case makes no difference. */
function isSame(one: string, other: string): boolean {
  return relative(one, other) === "";
}

function statOf(path: string): Stats | undefined {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

function textOf(path: string): string {
  try {
    return statOf(path)?.isFile() ? readFileSync(path, "utf8") : "";
  } catch {
    return "";
  }
}
