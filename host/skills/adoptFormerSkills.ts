import { existsSync } from "node:fs";
import { rename } from "node:fs/promises";
import { dirname } from "node:path";
import { formerPathsOf } from "../../runtime/files/movedFolders.ts";
import {
  getHistoryDir,
  getProjectSkillsDir,
  withFormerWorkspaceKey,
} from "../../shared/skills/skillFolders.ts";

/**
 * Several workspaces can have had one folder for their skills. Nobody can tell any more whose they are: the first of these
 * workspaces that is opened takes them along, so that they are shared no longer.
 */
export async function adoptFormerSkills(
  home: string,
  workspacePath: string | null | undefined,
): Promise<void> {
  if (!workspacePath) return;
  const paths = [workspacePath, ...formerPathsOf(workspacePath)];
  const [skills, ...moved] = paths.map((path) => getProjectSkillsDir(home, path)) as [string, ...string[]];
  const former = [...moved, ...[skills, ...moved].map(withFormerWorkspaceKey)].find(existsSync);
  if (former) await takeAlong(dirname(former), dirname(skills));
}

/** A skill's history lies under a name that is made of the skill's path, which may have changed. */
export async function adoptFormerHistory(home: string, skillDir: string): Promise<void> {
  const former = formerPathsOf(skillDir)
    .map((path) => getHistoryDir(home, path))
    .find(existsSync);
  if (former) await takeAlong(former, getHistoryDir(home, skillDir));
}

async function takeAlong(former: string, today: string): Promise<void> {
  if (!existsSync(today)) await rename(former, today).catch(() => {});
}
