import { skillActivationPolicy } from "../../../shared/skills/SkillActivationPolicy.ts";
import type { SkillDefinition } from "../../../shared/skills/SkillDefinition.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";

export function isSkillEnabled(skill: SkillDefinition): boolean {
  return skillActivationPolicy.isEnabled(skill, useSettingsStore.getState());
}

export function switchSkill(skill: SkillDefinition, enabled: boolean): void {
  if (isSkillEnabled(skill) === enabled) return;
  useSettingsStore.getState().setSkillActivation(skillActivationPolicy.createKey(skill), enabled);
}
