/*
 * Asks the local API for the skill files of a workspace, parses them and keeps one skill for each
 * name. A failed request is passed on to the caller.
 */
import { discoverSkillFiles } from "../../../shared/api/skills.ts";
import { parseSkillFile } from "../../../shared/skills/parseSkillFile.ts";
import type { SkillDefinition } from "../../../shared/skills/SkillDefinition.ts";
import { skillManifestService } from "../../../shared/skills/SkillManifestService.ts";
import { callRoute } from "../../shell/api/localApi.ts";
import { productEdition } from "../../shell/productEdition.ts";

export interface InstalledSkill extends SkillDefinition {
  version?: string;
}

/** The skills available in a workspace, one for each name. A draft does not count until the user has accepted it. */
export async function discoverSkills(workspacePath: string | null): Promise<InstalledSkill[]> {
  const { groups } = await callRoute(discoverSkillFiles, { workspacePath });
  const skills = new Map<string, InstalledSkill>();
  for (const { source, files } of groups) {
    // Only the first file of a group is used; a group without files is skipped.
    const [file] = files;
    if (!file || source === "draft") continue;
    const skill = parseSkillFile(file.content, file.path);
    // The first group with a name wins, unlike in `discoverAgents`, where the last does. A skipped
    // draft or bundled skill does not take the name, so a later group can still supply it.
    if (skills.has(skill.name) || (source === "builtin" && !productEdition.allowsBundledSkill(skill.name)))
      continue;
    // The group's `source` replaces any that the parser has set.
    skills.set(skill.name, { ...skill, source, version: skillManifestService.extractVersion(file.content) });
  }
  return [...skills.values()];
}
