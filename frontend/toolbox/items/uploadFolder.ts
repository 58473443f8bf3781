/*
 * Copies a folder that the user picks into the user's own skills or experts, under the name found
 * for it. The order matters: the name is checked before a path is built from it, and the user is
 * asked before anything is written. Failures along the way end in a toast.
 */
import { baseName } from "../../../shared/fileNames.ts";
import { parseAgentFile } from "../../../shared/skills/agentFile.ts";
import { skillManifestService } from "../../../shared/skills/SkillManifestService.ts";
import { isFolderName, joinPath, ownItemsDir } from "../../../shared/skills/skillFolders.ts";
import { openDialog } from "../../shell/desktopBridge/dialogs.ts";
import { exists, readTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { skillTexts } from "../../shell/i18n/texts/skills.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { refreshDiscovery } from "../discovery/discoveryStore.ts";
import { keepReplaced } from "../history/skillHistory.ts";
import { confirmOverwriting, showSuccess } from "./feedback.ts";
import { copyDirectory, type ItemKind, listFiles, MAIN_FILES } from "./itemFiles.ts";

/**
 * The reasons differ because a skill can fall back on the name of its folder, while an expert has
 * to give its name in the file.
 */
const NO_NAME = {
  skills: "Could not resolve a skill name from SKILL.md or folder name",
  agents: 'AGENT.md is missing a valid "name" field in frontmatter',
};

/** Installs the skill or expert in a folder that the user picks. */
export async function uploadFolder(kind: ItemKind): Promise<void> {
  const texts = getTexts(skillTexts);
  try {
    const folder = await openDialog({ directory: true });
    if (!folder) return;
    const name = await nameOfItem(kind, folder);
    const target = joinPath(ownItemsDir(await homeDir(), kind), name);
    // A refusal ends here, before the first write and without a message.
    if ((await exists(target)) && !(await confirmOverwriting(name))) return;
    // Must run before the copy, which writes over files of the same name. It gets the paths that
    // are about to arrive, relative to the folder.
    if (kind === "skills" && (await exists(target))) await keepReplaced(target, await listFiles(folder));
    // Picking the target folder itself copies nothing, yet `count` is still the number of its
    // files.
    const count = await copyDirectory(folder, target);
    await refreshDiscovery();
    showSuccess(texts.uploadSuccess, format(texts.uploadSuccessDetail, { name, count }));
  } catch (error) {
    showFailure(texts.uploadFailed, error);
  }
}

async function nameOfItem(kind: ItemKind, folder: string): Promise<string> {
  const file = joinPath(folder, MAIN_FILES[kind]);
  if (!(await exists(file))) throw new Error(`Folder does not contain ${MAIN_FILES[kind]}`);
  const raw = await readTextFile(file);
  const name =
    kind === "skills"
      ? skillManifestService.extractName(raw, baseName(folder))
      : parseAgentFile(raw, file)?.name;
  // The name becomes a folder, so it must be fit for one. An expert's name may also be undefined
  // at this point, and the check narrows it to a string.
  if (!isFolderName(name)) throw new Error(NO_NAME[kind]);
  return name;
}
