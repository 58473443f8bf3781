import { readFileSync, renameSync, type Stats, statSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";
import { hashOfPath } from "../../../shared/skills/skillFolders.ts";
import { isAutoCreatedScratchWorkspace } from "../../../shared/workspacePaths.ts";

/**
 * The name of the folder that holds a workspace's project memory. All workspaces inside one Git repository share the
 * repository's memory. The home folder has none. Neither has a folder that was made for a single conversation, since no
 * other conversation would ever read it. If an earlier version has saved notes for such a folder, they are still read.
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
  // A subfolder may have got its memory before it became part of the repository. Then it keeps that memory.
  const project = !hasMemory(repository) && hasMemory(workspace) ? workspace : repository;
  const name = memoryName(project);
  const formerName = basename(project);
  if (isThere(name) || !isThere(formerName)) return name;
  // Earlier versions named the memory after the project's folder alone, so several projects may share it. The first one
  // that is opened takes it over.
  try {
    renameSync(join(projectsFolder, formerName), join(projectsFolder, name));
    return name;
  } catch {
    return formerName;
  }
}

/** The hash of the path tells apart projects whose folders have the same name, such as "报价" for two customers. */
function memoryName(folder: string): string {
  return `${basename(folder)}-${hashOfPath(folder)}`;
}

/** The root of the Git repository around a folder. For a linked worktree, that is the folder of its main repository. */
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

/**
 * The Git directory that a linked worktree shares with its main repository. Undefined for a submodule, which is a
 * project of its own.
 */
function resolveWorktreeCommonDir(worktree: string, pointerFile: string): string | undefined {
  const pointed = /^gitdir:[ \t]*(\S.*)$/m.exec(textOf(pointerFile))?.[1];
  if (pointed === undefined) return undefined;
  const gitDirectory = resolve(worktree, pointed.trim());
  const common = textOf(join(gitDirectory, "commondir")).trim();
  if (common !== "") return resolve(gitDirectory, common);
  const parent = dirname(gitDirectory);
  return basename(parent) === "worktrees" ? dirname(parent) : undefined;
}

/** Compares with `relative`, because it ignores letter case on Windows. */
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
