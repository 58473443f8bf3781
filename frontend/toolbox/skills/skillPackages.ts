import { baseName } from "../../../shared/fileNames.ts";
import type { SkillDefinition } from "../../../shared/skills/SkillDefinition.ts";
import { joinPath, ownItemsDir } from "../../../shared/skills/skillFolders.ts";
import { openDialog, saveDialog } from "../../shell/desktopBridge/dialogs.ts";
import { exists, readFile, writeFile } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { skillTexts } from "../../shell/i18n/texts/skills.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { refreshDiscovery } from "../discovery/discoveryStore.ts";
import { confirmOverwriting, showSuccess } from "../items/feedback.ts";
import { listFiles, placeFiles } from "../items/itemFiles.ts";
import { readSkillPackage, type SkillFiles, shouldSkipEntry, zipSkill } from "./skillArchive.ts";

const FILTER_NAME = "Skill Package";

export async function importSkill(): Promise<void> {
  try {
    const path = await openDialog({ filters: [{ name: FILTER_NAME, extensions: ["askill", "zip"] }] });
    if (path) await installPackage(await readFile(path), { mayReplace: confirmOverwriting });
  } catch (error) {
    showFailure(getTexts(skillTexts).importFailed, error);
  }
}

interface InstallOptions {
  slug?: string;
  /** Asked when the skill's folder is there already. */
  mayReplace: (name: string) => boolean | Promise<boolean>;
}

/** Unpacks into the user's folder, and says so. Files that are there and not in the package stay. */
export async function installPackage(
  archive: Uint8Array,
  { slug, mayReplace }: InstallOptions,
): Promise<void> {
  const { name, files } = await readSkillPackage(archive, slug);
  const target = joinPath(ownItemsDir(await homeDir(), "skills"), name);
  const isUpdate = await exists(target);
  if (isUpdate && !(await mayReplace(name))) return;
  await placeFiles(target, [...files.keys()], (path, destination) =>
    writeFile(destination, files.get(path) as Uint8Array),
  );
  await refreshDiscovery();
  const texts = getTexts(skillTexts);
  showSuccess(texts.importSuccess, isUpdate ? format(texts.updated, { name }) : `"${name}"`);
}

export async function exportSkill({ name, skillDir, filePath }: SkillDefinition): Promise<void> {
  const texts = getTexts(skillTexts);
  try {
    const target = await saveDialog({
      defaultPath: `${name.replace(/[\\/:*?"<>|]/g, "-")}.askill`,
      filters: [{ name: FILTER_NAME, extensions: ["askill"] }],
    });
    if (!target) return;
    const paths = await listFiles(skillDir, shouldSkipEntry);
    const read = async (path: string) =>
      // A package has its main file under the one spelling.
      [path === baseName(filePath) ? "SKILL.md" : path, await readFile(joinPath(skillDir, path))] as const;
    const files: SkillFiles = new Map(await Promise.all(paths.map(read)));
    await writeFile(target, await zipSkill(files));
    showSuccess(texts.exportSuccess, `"${name}"`);
  } catch (error) {
    showFailure(texts.exportFailed, error);
  }
}
