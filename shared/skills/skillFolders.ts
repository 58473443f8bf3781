import { baseName } from "../fileNames.ts";
import type { SkillSource } from "./SkillDefinition.ts";

const MAX_SANITIZED_LENGTH = 200;

/**
 * Whether a name can safely become part of a path. Names from files, packages and tools are checked with this: ".."
 * would lead to another folder.
 */
export function isFolderName(name: string | undefined): name is string {
  return Boolean(name) && name !== "." && name !== ".." && !/[\\/]/.test(name ?? "");
}

export function joinPath(...parts: string[]): string {
  // Double slashes become single ones, except at the beginning, where they name a computer of the network
  // ("//server/folder").
  return parts
    .join("/")
    .replaceAll("\\", "/")
    .replace(/(?<=.)\/{2,}/g, "/");
}

/** The same for all spellings of a path: Windows takes both separators and any letter case. */
export function comparablePath(path: string): string {
  const plain = path.replace(/[\\/]+/g, "/").replace(/\/$/, "");
  return /^[a-z]:\//i.test(plain) ? plain.toLowerCase() : plain;
}

/** The name of a workspace's folder in "~/.tavo/projects". */
export function sanitizePath(workspacePath: string): string {
  const key = formerWorkspaceKey(workspacePath);
  // The key has "-" in place of every letter that isn't English, so "德国" and "法国" would get the same one. A hash tells
  // them apart.
  return /[^\0-\x7f]/.test(workspacePath) ? `${key}_${hashOfPath(workspacePath)}` : key;
}

/** A path below "~/.tavo/projects" as older versions had it, without the hash in the name of the workspace's folder. */
export function withFormerWorkspaceKey(path: string): string {
  return path.replace(/(\/\.tavo\/projects\/[^/_]+)_[a-z\d]+(?=\/)/, "$1");
}

function formerWorkspaceKey(workspacePath: string): string {
  const path = workspacePath.replaceAll("\\", "/");
  const key = path.replace(/[^a-zA-Z0-9]/g, "-");
  if (key.length <= MAX_SANITIZED_LENGTH) return key;
  return `${key.slice(0, MAX_SANITIZED_LENGTH)}-${Math.abs(djb2Hash(path)).toString(36)}`;
}

function djb2Hash(text: string): number {
  let hash = 5381;
  for (let index = 0; index < text.length; index++) hash = (Math.imul(hash, 33) + text.charCodeAt(index)) | 0;
  return hash;
}

/** The folder of the user's own skills or experts. */
export function ownItemsDir(home: string, kind: "skills" | "agents"): string {
  return joinPath(home, ".tavo", kind);
}

/** The folder of a workspace's skills. The agent's drafts are moved there when the user accepts them. */
export function getProjectSkillsDir(home: string, workspacePath: string): string {
  return joinPath(home, ".tavo/projects", sanitizePath(workspacePath), "skills");
}

export function getDraftsRoot(home: string, workspacePath: string): string {
  return joinPath(getProjectSkillsDir(home, workspacePath), "drafts");
}

/**
 * The folder with the former versions of a skill's files. It lies outside of the skill's own folder, so that they never
 * get into a package or a repository.
 */
export function getHistoryDir(home: string, skillDir: string): string {
  const name = baseName(comparablePath(skillDir)).slice(0, 40);
  return joinPath(home, ".tavo/skill-history", `${name}-${hashOfPath(skillDir)}`);
}

/** An FNV-1a hash, the same for all spellings of a path. */
export function hashOfPath(path: string): string {
  let hash = 0xcbf29ce484222325n;
  for (const character of comparablePath(path)) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(character.codePointAt(0) ?? 0)) * 0x100000001b3n);
  }
  return hash.toString(36);
}

/** The folders that hold skills, in the order of their precedence. */
export function skillSourceFolders(
  home: string,
  workspacePath: string | null | undefined,
  builtinFolder: string | undefined,
): [SkillSource, string][] {
  const folders: [SkillSource, string | null | undefined][] = [
    ["project", workspacePath && joinPath(workspacePath, ".tavo/skills")],
    ["project-standard", workspacePath && joinPath(workspacePath, ".agents/skills")],
    ["workspace-auto", workspacePath && getProjectSkillsDir(home, workspacePath)],
    ["draft", workspacePath && getDraftsRoot(home, workspacePath)],
    ["user", ownItemsDir(home, "skills")],
    ["standard", joinPath(home, ".agents/skills")],
    ["procedural", joinPath(home, ".tavo/agent-runtime/.memory-engine/skills")],
    ["builtin", builtinFolder],
  ];
  // If the user opens his home folder as a workspace, his own skills would count as those of a project, and so be
  // switched off.
  const isHome = workspacePath && comparablePath(workspacePath) === comparablePath(home);
  return folders.slice(isHome ? 2 : 0).filter((entry): entry is [SkillSource, string] => Boolean(entry[1]));
}
