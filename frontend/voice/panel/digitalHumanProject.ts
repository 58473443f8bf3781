import { joinPath } from "../../../shared/skills/skillFolders.ts";
import { useProjectStore } from "../../conversations/projects/projectStore.ts";
import { exists, mkdir, readTextFile, writeTextFile } from "../../shell/desktopBridge/fileSystem.ts";
import { homeDir } from "../../shell/desktopBridge/paths.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { DIGITAL_HUMAN_AGENTS_MD, digitalHumanPromptPolicy } from "./digitalHumanPrompt.ts";

export const DIGITAL_HUMAN_PROJECT_NAME = "数字人";

const log = createLogger("compactPanel");

let preparing: Promise<string | undefined> | undefined;

/**
 * The folder of the project in which the voice panel works; undefined if it cannot be prepared. Calls that overlap
 * share one attempt.
 */
export function ensureDigitalHumanProject(): Promise<string | undefined> {
  preparing ??= prepareProject()
    .catch((error) => {
      log.warn("ensureDigitalHumanProject failed:", error);
      return undefined;
    })
    .finally(() => {
      preparing = undefined;
    });
  return preparing;
}

async function prepareProject(): Promise<string> {
  const { getActiveProjects, createProject } = useProjectStore.getState();
  const known = getActiveProjects().find(({ name }) => name === DIGITAL_HUMAN_PROJECT_NAME);
  if (known) {
    await ensurePrompt(known.workspacePath);
    return known.workspacePath;
  }
  const folder = joinPath(await homeDir(), "Documents", "Tavo", "Projects", DIGITAL_HUMAN_PROJECT_NAME);
  await mkdir(folder, { recursive: true });
  await ensurePrompt(folder);
  createProject({ name: DIGITAL_HUMAN_PROJECT_NAME, workspacePath: folder });
  return folder;
}

async function ensurePrompt(workspacePath: string): Promise<void> {
  const file = joinPath(workspacePath, "AGENTS.md");
  const existing = (await exists(file)) ? await readTextFile(file).catch(() => undefined) : "";
  // An `AGENTS.md` that cannot be read may be the user's own text, so it is left alone.
  if (existing === undefined || !digitalHumanPromptPolicy.shouldInstall(existing)) return;
  await writeTextFile(file, DIGITAL_HUMAN_AGENTS_MD);
}
