import { existsSync } from "node:fs";
import { rename } from "node:fs/promises";
import { dirname } from "node:path";
import { getProjectSkillsDir, withFormerWorkspaceKey } from "../../shared/skills/skillFolders.ts";

/**
 * Several workspaces can have had one folder for their skills. Nobody can tell any more whose they are: the first of these
 * workspaces that is opened takes them along, so that they are shared no longer.
 */
export async function adoptFormerSkills(
  home: string,
  workspacePath: string | null | undefined,
): Promise<void> {
  if (!workspacePath) return;
  const skills = getProjectSkillsDir(home, workspacePath);
  const former = withFormerWorkspaceKey(skills);
  if (former === skills || existsSync(dirname(skills)) || !existsSync(former)) return;
  await rename(dirname(former), dirname(skills)).catch(() => {});
}
