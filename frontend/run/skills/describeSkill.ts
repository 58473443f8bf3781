import type { SkillDefinition } from "../../../shared/skills/SkillDefinition.ts";
import { getLocale } from "../../shell/i18n/language.ts";
import { builtinSkillsInEnglish } from "../../shell/i18n/texts/builtinSkills.ts";

/**
 * A skill's description for the user: that of a built-in skill is in his language. The model gets the one in the
 * skill's file.
 */
export function describeSkill({ source, name, description }: SkillDefinition): string {
  if (source !== "builtin" || getLocale() === "zh-CN") return description;
  return new Map(Object.entries(builtinSkillsInEnglish)).get(name) ?? description;
}
