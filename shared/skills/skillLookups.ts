import { parseSkillFile } from "./parseSkillFile.ts";
import type { SkillDefinition } from "./SkillDefinition.ts";

type ReadText = (path: string) => Promise<string>;

/** The skills that the agent may take by itself and that hold a word of the query; those with a trigger first. */
export function findMatchingSkills(skills: SkillDefinition[], query: string): SkillDefinition[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean);
  return skills
    .filter(({ disableAutoInvoke, name, description, tags = [], trigger }) => {
      const text = [name, description, ...tags, trigger].join(" ").toLowerCase();
      return !disableAutoInvoke && words.some((word) => text.includes(word));
    })
    .sort((a, b) => Number(!a.trigger) - Number(!b.trigger));
}

/** The skill as its file now has it, or as it was when that cannot be read. */
export async function refreshSkill(skill: SkillDefinition, read: ReadText): Promise<SkillDefinition> {
  try {
    return { ...parseSkillFile(await read(skill.filePath), skill.filePath), source: skill.source };
  } catch {
    return skill;
  }
}

/** Links are the business of `read`: where the text goes to a model, it must compare real paths. */
export async function loadSupportingFile(
  { skillDir }: SkillDefinition,
  relativePath: string,
  read: ReadText,
): Promise<string | undefined> {
  if (relativePath.includes("..")) return undefined;
  return read(`${skillDir}/${relativePath}`).catch(() => undefined);
}
