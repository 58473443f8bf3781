import { parseSkillFile } from "./parseSkillFile.ts";
import type { SkillDefinition } from "./SkillDefinition.ts";

type ReadText = (path: string) => Promise<string>;

/** Skills that contain a word of the query and that the agent may take by itself. Those with a trigger come first. */
export function findMatchingSkills(skills: SkillDefinition[], query: string): SkillDefinition[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  return skills
    .filter(({ disableAutoInvoke, name, description, tags = [], trigger }) => {
      const text = [name, description, ...tags, trigger].join(" ").toLowerCase();
      return !disableAutoInvoke && words.some((word) => text.includes(word));
    })
    .sort((a, b) => Number(!a.trigger) - Number(!b.trigger));
}

/** The skill as its file has it now. If the file can't be read, the skill stays as it was. */
export async function refreshSkill(skill: SkillDefinition, read: ReadText): Promise<SkillDefinition> {
  try {
    return { ...parseSkillFile(await read(skill.filePath), skill.filePath), source: skill.source };
  } catch {
    return skill;
  }
}

/**
 * Reads a file of the skill's folder. Only the path's text is checked here: a link could still lead out of the folder,
 * so `read` must compare real paths before a model gets the text.
 */
export async function loadSupportingFile(
  { skillDir }: SkillDefinition,
  relativePath: string,
  read: ReadText,
): Promise<string | undefined> {
  if (relativePath.includes("..")) return undefined;
  return read(`${skillDir}/${relativePath}`).catch(() => undefined);
}
