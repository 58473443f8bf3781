import {
  DRAFT_TRASH,
  DRAFT_TTL_MS,
  SIDECAR_FILE,
  type SkillDraftSidecar,
} from "../../../shared/skills/skillDraft.ts";
import {
  getDraftsRoot,
  getProjectSkillsDir,
  isFolderName,
  joinPath,
} from "../../../shared/skills/skillFolders.ts";
import {
  exists,
  mkdir,
  readDir,
  readTextFile,
  remove,
  rename,
} from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";

const TRASH_TTL_MS = 30 * 24 * 3_600_000;

export interface SkillDraftRecord extends SkillDraftSidecar {
  skillName: string;
  workspacePath: string;
}

async function draftsRoot(workspacePath: string): Promise<string> {
  return getDraftsRoot(await homeDir(), workspacePath);
}

async function foldersIn(folder: string) {
  return (await exists(folder)) ? (await readDir(folder)).filter(({ isDirectory }) => isDirectory) : [];
}

/** The workspace's drafts, the newest first. */
export async function listDrafts(workspacePath: string): Promise<SkillDraftRecord[]> {
  const records = (await foldersIn(await draftsRoot(workspacePath))).map(async ({ name, path }) => {
    if (name.startsWith(".")) return [];
    const sidecar = await readSidecar(path);
    // Checked last, after the sidecar file was read: a draft that was accepted or rejected meanwhile is gone by now,
    // and must not be listed as a new one.
    return (await exists(joinPath(path, "SKILL.md"))) ? { ...sidecar, skillName: name, workspacePath } : [];
  });
  return (await Promise.all(records)).flat().sort((a, b) => b.createdAt - a.createdAt);
}

/**
 * Reads the file that says when a draft was made and when it expires. Without a valid one the draft counts as new each
 * time, and so never expires.
 */
async function readSidecar(folder: string): Promise<SkillDraftSidecar> {
  const text = readTextFile(joinPath(folder, SIDECAR_FILE));
  const { action, createdAt, expiresAt, triggerReason } = Object(await text.then(JSON.parse).catch(() => {}));
  const isValid = ["create", "patch"].includes(action) && [createdAt, expiresAt].every(Number.isFinite);
  if (!isValid) return { action: "create", createdAt: Date.now(), expiresAt: Date.now() + DRAFT_TTL_MS };
  return { action, createdAt, expiresAt, triggerReason: String(triggerReason ?? "") };
}

async function folderOfDraft(name: string, workspacePath: string): Promise<string> {
  const source = joinPath(await draftsRoot(workspacePath), name);
  if (!isFolderName(name) || !(await exists(source)))
    throw new Error(`Draft "${name}" not found at ${source}`);
  return source;
}

async function acceptedFolder(name: string, workspacePath: string): Promise<string> {
  return joinPath(getProjectSkillsDir(await homeDir(), workspacePath), name);
}

export async function readDraft(name: string, workspacePath: string): Promise<string> {
  return readTextFile(joinPath(await folderOfDraft(name, workspacePath), "SKILL.md"));
}

/** Whether the draft was accepted or rejected; undefined while it still waits. */
export async function fateOfDraft(
  name: string,
  workspacePath: string,
): Promise<"accepted" | "rejected" | undefined> {
  if (await exists(joinPath(await draftsRoot(workspacePath), name))) return undefined;
  return (await exists(await acceptedFolder(name, workspacePath))) ? "accepted" : "rejected";
}

export async function moveDraftToSkills(name: string, workspacePath: string): Promise<void> {
  const source = await folderOfDraft(name, workspacePath);
  const target = await acceptedFolder(name, workspacePath);
  if (await exists(target)) {
    throw new Error(
      `Cannot accept "${name}": a workspace skill with the same name already exists at ${target}. Resolve the conflict first.`,
    );
  }
  await rename(source, target);
  await remove(joinPath(target, SIDECAR_FILE)).catch(() => {});
}

export async function moveDraftToTrash(name: string, workspacePath: string): Promise<void> {
  const source = await folderOfDraft(name, workspacePath);
  const trash = joinPath(await draftsRoot(workspacePath), DRAFT_TRASH);
  await mkdir(trash, { recursive: true });
  await rename(source, joinPath(trash, `${name}-${Date.now()}`));
}

/**
 * Lets the agent propose the skill again. It does not as long as the trash holds the sidecar file of a rejected draft
 * with this name.
 */
export async function forgetRejections(skillName: string): Promise<void> {
  const projects = await foldersIn(joinPath(await homeDir(), ".tavo/projects"));
  const trashed = projects.map(({ path }) => foldersIn(joinPath(path, "skills/drafts", DRAFT_TRASH)));
  for (const { name, path } of (await Promise.all(trashed)).flat()) {
    if (name.replace(/-\d+$/, "") === skillName) await remove(joinPath(path, SIDECAR_FILE));
  }
}

export async function emptyExpiredTrash(workspacePath: string): Promise<void> {
  for (const { name, path } of await foldersIn(joinPath(await draftsRoot(workspacePath), DRAFT_TRASH))) {
    const rejectedAt = Number(/-(\d*)$/.exec(name)?.[1]);
    if (Date.now() - rejectedAt >= TRASH_TTL_MS) await remove(path, { recursive: true }).catch(() => {});
  }
}
