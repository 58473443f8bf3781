import { existsSync } from "node:fs";
import { rename } from "node:fs/promises";
import { dirname } from "node:path";
import { getProjectSkillsDir, withFormerWorkspaceKey } from "../../shared/skills/skillFolders.ts";

/**
 * In earlier versions, several workspaces could share one folder of skills, and nobody can tell any more which skill
 * belongs to which workspace. The first of these workspaces that is opened takes all of them, so that they are no
 * longer shared.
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
