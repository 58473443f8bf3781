import { getSkillParentDir } from "../../../shared/skills/SkillMarkdownDocument.ts";
import { comparablePath, isFolderName, joinPath, ownItemsDir } from "../../../shared/skills/skillFolders.ts";
import { invoke } from "../../shell/api/invoke.ts";
import { copyFile, exists, lstat, mkdir, readDir, remove } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { itemEditorTexts } from "../../shell/i18n/texts/itemEditors.ts";

export type ItemKind = "skills" | "agents";

export const MAIN_FILES = { skills: "SKILL.md", agents: "AGENT.md" };

/** The paths of all files below a folder, relative to it. Links are left out: they may lead anywhere on the disk. */
export async function listFiles(
  folder: string,
  skips = (_name: string) => false,
  prefix = "",
): Promise<string[]> {
  const entries = (await readDir(joinPath(folder, prefix))).filter(
    ({ name, isLink }) => !isLink && !skips(name),
  );
  const lists = entries.map(async ({ name, path, isDirectory }) => {
    if (isDirectory) return listFiles(folder, skips, `${prefix}${name}/`);
    return (await lstat(path)).isFile ? [prefix + name] : [];
  });
  return (await Promise.all(lists)).flat();
}

/**
 * Makes the folders and calls `put` for each file. The main file comes last, so that an interrupted copy does not count
 * as a skill or expert.
 */
export async function placeFiles(
  target: string,
  paths: string[],
  put: (path: string, destination: string) => Promise<void>,
): Promise<void> {
  const folders = new Set(paths.map((path) => getSkillParentDir(joinPath(target, path))));
  await Promise.all([...folders].map((folder) => mkdir(folder, { recursive: true })));
  const isMain = (path: string) => Object.values(MAIN_FILES).includes(path);
  for (const group of [paths.filter((path) => !isMain(path)), paths.filter(isMain)]) {
    await Promise.all(group.map((path) => put(path, joinPath(target, path))));
  }
}

/**
 * Resolves with the number of files. They are listed before the first is copied, so that a target inside the source is
 * not copied into itself.
 */
export async function copyDirectory(source: string, target: string, except?: string): Promise<number> {
  const paths = (await listFiles(source)).filter((path) => path !== except);
  if (comparablePath(source) !== comparablePath(target)) {
    await placeFiles(target, paths, (path, destination) => copyFile(joinPath(source, path), destination));
  }
  return paths.length;
}

/**
 * Saves a skill or an expert, and resolves with the path of its main file. If the name has not changed, it stays where
 * it is. With a new name it moves to the user's own folder, together with its other files.
 */
export async function saveItemToTavoDir(
  kind: ItemKind,
  name: string,
  content: string,
  edited?: { name: string; filePath?: string },
): Promise<string> {
  const write = async (path: string) => {
    await invoke<void>("atomic_write_text", { path, content });
    return path;
  };
  const oldFile = edited?.filePath;
  if (oldFile && edited.name === name) return write(oldFile);
  if (!isFolderName(name)) throw new Error(getTexts(itemEditorTexts).nameRule);
  const ownFolder = ownItemsDir(await homeDir(), kind);
  const target = joinPath(ownFolder, name);
  const oldFolder = oldFile && getSkillParentDir(oldFile);
  // On most disks upper and lower case do not matter, so a name that differs only in that is the same folder.
  if (oldFile && oldFolder?.toLowerCase() === target.toLowerCase()) return write(oldFile);
  if (await exists(target)) throw new Error(format(getTexts(itemEditorTexts).nameTaken, { name }));
  const file = joinPath(target, MAIN_FILES[kind]);
  try {
    if (oldFile && oldFolder) await copyDirectory(oldFolder, target, oldFile.slice(oldFolder.length + 1));
    await write(file);
  } catch (error) {
    // An incomplete copy would occupy the name, and the next attempt would be refused.
    await remove(target, { recursive: true }).catch(() => {});
    throw error;
  }
  // The skill or expert has moved, because it got a new name. Its old folder is deleted only if it was among the user's
  // own: any other may be part of a repository, or be used by other programs.
  if (oldFolder && comparablePath(getSkillParentDir(oldFolder)) === comparablePath(ownFolder)) {
    await remove(oldFolder, { recursive: true }).catch(() => {});
  }
  return file;
}
