import { existsSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { readFrontMatter } from "./frontMatter.ts";

export interface Skill {
  name: string;
  description: string;
  /** Its `SKILL.md`; what the skill needs besides lies in the same folder. */
  file: string;
}

/** Every folder in `folders` that holds a `SKILL.md`. Of two skills with one name the first counts. */
export async function readSkills(folders: readonly string[]): Promise<Map<string, Skill>> {
  const skills = new Map<string, Skill>();
  for (const folder of folders) {
    const names = existsSync(folder) ? await readdir(folder).catch(() => []) : [];
    for (const name of names.sort()) {
      const skill = await readSkill(join(folder, name), name).catch(() => undefined);
      if (skill && !skills.has(skill.name)) skills.set(skill.name, skill);
    }
  }
  return skills;
}

/** The skill's text, as it goes before the model together with the user's words. */
export async function skillPrompt({ name, file }: Skill, words: string): Promise<string> {
  const { body } = readFrontMatter(await readFile(file, "utf8"));
  return `<skill name="${name}" location="${file}">\n${body.trim()}\n</skill>\n\n${words}`.trim();
}

async function readSkill(folder: string, folderName: string): Promise<Skill> {
  const file = join(folder, "SKILL.md");
  const { name = folderName, description = "" } = readFrontMatter(await readFile(file, "utf8")).attributes;
  return { name: String(name).trim(), description: String(description).trim(), file };
}
