import type { SkillDefinition } from "../../../shared/skills/SkillDefinition.ts";
import { getLocale } from "../../shell/i18n/language.ts";
import { builtinSkillsInEnglish } from "../../shell/i18n/texts/builtinSkills.ts";

/** What a skill does, in the user's language where the program knows it. The model gets what the file says. */
export function describeSkill({ source, name, description }: SkillDefinition): string {
  if (source !== "builtin" || getLocale() === "zh-CN") return description;
  return new Map(Object.entries(builtinSkillsInEnglish)).get(name) ?? description;
}
