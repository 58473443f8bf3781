import { readFileSync, type Stats, statSync } from "node:fs";
import { basename, dirname, join, relative, resolve } from "node:path";

/** The name under which a workspace's memory is kept: its repository's, else its own. The home folder has none. */
export function resolveProjectName(
  projectsFolder: string,
  workspacePath: string,
  home: string,
): string | undefined {
  const workspace = resolve(workspacePath);
  const ownName = basename(workspace);
  if (isSame(workspace, home) || ownName === "") return undefined;
  const root = findGitRepoRoot(workspace);
  const repositoryName = root === undefined || isSame(root, home) ? "" : basename(root);
  if (repositoryName === "" || repositoryName === ownName) return ownName;
  const hasMemory = (name: string) => statOf(join(projectsFolder, name))?.isDirectory();
  // What a subfolder has gathered before it became part of a repository is not abandoned.
  return !hasMemory(repositoryName) && hasMemory(ownName) ? ownName : repositoryName;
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

/** Windows takes any letter case. */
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
