import type { SkillDefinition, SkillSource } from "./SkillDefinition.ts";
import { comparablePath, withFormerWorkspaceKey } from "./skillFolders.ts";

const PROJECT_SKILL_SOURCES: (SkillSource | undefined)[] = ["project", "project-standard"];

type Installation = Pick<SkillDefinition, "name" | "source" | "filePath">;

export interface SkillActivationState {
  disabledSkills?: readonly string[];
  skillActivationOverrides?: Readonly<Record<string, boolean>>;
}

/** The one answer to whether a skill is switched on, for runs, suggestions and the toolbox. */
class SkillActivationPolicy {
  createKey({ source, filePath, name }: Installation): string {
    return [source ?? "unknown", filePath ? comparablePath(filePath) : name, name].join("::");
  }

  /** It came with a folder that the user has opened; he may never have read it. */
  isProjectSkill({ source }: Installation): boolean {
    return PROJECT_SKILL_SOURCES.includes(source);
  }

  isEnabled(
    skill: Installation,
    { disabledSkills, skillActivationOverrides }: SkillActivationState,
  ): boolean {
    const key = this.createKey(skill);
    const override =
      skillActivationOverrides?.[key] ?? skillActivationOverrides?.[withFormerWorkspaceKey(key)];
    if (typeof override === "boolean") return override;
    return !this.isProjectSkill(skill) && !disabledSkills?.includes(skill.name);
  }
}

export const skillActivationPolicy = new SkillActivationPolicy();
