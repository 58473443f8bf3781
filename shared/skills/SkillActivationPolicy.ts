import type { SkillDefinition, SkillSource } from "./SkillDefinition.ts";
import { comparablePath, withFormerWorkspaceKey } from "./skillFolders.ts";

const PROJECT_SKILL_SOURCES: (SkillSource | undefined)[] = ["project", "project-standard"];

type Installation = Pick<SkillDefinition, "name" | "source" | "filePath">;

export interface SkillActivationState {
  disabledSkills?: readonly string[];
  skillActivationOverrides?: Readonly<Record<string, boolean>>;
}

/** Decides whether a skill is switched on. Runs, suggestions and the toolbox all ask here, so that they agree. */
class SkillActivationPolicy {
  createKey({ source, filePath, name }: Installation): string {
    return [source ?? "unknown", filePath ? comparablePath(filePath) : name, name].join("::");
  }

  /**
   * Whether the skill came with a folder that the user has opened. He may never have read such a skill, so it is off
   * until he switches it on.
   */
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
