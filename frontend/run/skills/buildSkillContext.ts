import type { ExpertPackage } from "../../../shared/experts.ts";
import type { SkillCatalogEntry } from "../../../shared/run.ts";
import { rightsOf } from "../../../shared/runRights.ts";
import type { SkillDefinition } from "../../../shared/skills/SkillDefinition.ts";
import { substituteSkillVariables } from "../../../shared/skills/substituteSkillVariables.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { ExpertSkillBindingResolver } from "../identity/ExpertSkillBindingResolver.ts";
import { runSources } from "../runSources.ts";
import { readSkillCalls } from "./skillCalls.ts";
import { isSkillEnabled, switchSkill } from "./skillSwitches.ts";

export interface SkillContext {
  /** The skills that the model may load in this run. */
  skillCatalog: SkillCatalogEntry[];
  /** The instructions of the skills that are active from the start; empty when there are none. */
  activeSkillInstructions: string;
  activeSkills: string[];
  /** The user's text as the model reads it, without the "/name" by which he called skills. */
  cleanMessage: string;
}

/**
 * Finds the skills of a run. The user may call any skill with "/name", which also switches it on for good. People whom
 * he has let into a channel may call those that are on, and strangers none: a skill reveals how he works and
 * calculates.
 */
export async function buildSkillContext(
  text: string,
  conversationId: string,
  workspacePath: string | null,
  expert?: ExpertPackage,
  { callsAnySkill, hearsMemory } = rightsOf(),
): Promise<SkillContext> {
  const all = await runSources().skills(workspacePath);
  const skills = callsAnySkill ? all : all.filter(isSkillEnabled);
  const resolve = (name: string) =>
    skills.find((skill) => skill.name === name) ?? skills.find(({ command }) => command === name);
  const invocation = readSkillCalls(
    text,
    hearsMemory ? skills.flatMap(({ name, command }) => (command ? [name, command] : name)) : [],
  );
  for (const skill of invocation.names.flatMap((name) => resolve(name) ?? [])) switchSkill(skill, true);
  const visible = skills.filter((skill) => skill.userInvocable !== false && isSkillEnabled(skill));

  const blocks = new Map<string, string>();
  const activate = (name: string, args: string, reason: string): boolean => {
    const skill = resolve(name);
    if (skill && isSkillEnabled(skill) && !blocks.has(skill.name)) {
      const instructions = substituteSkillVariables(skill.content, args, skill.skillDir, conversationId);
      blocks.set(skill.name, `### ${skill.name}\n来源：${reason}\n${instructions}`);
    }
    return skill !== undefined;
  };

  const { activeSkills = [], activeSkillArgs = {} } =
    useChatStore.getState().conversations[conversationId] ?? {};
  for (const name of activeSkills) activate(name, activeSkillArgs[name] ?? "", "对话已激活技能");
  for (const name of new ExpertSkillBindingResolver().resolve(expert, visible)) {
    activate(name, "", `专家「${expert?.name}」绑定技能`);
  }
  const invoked = invocation.names.filter((name) =>
    activate(name, invocation.args, "用户 slash 指令显式调用"),
  );

  return {
    skillCatalog: visible.map(catalogEntry),
    activeSkillInstructions: [...blocks.values()].join("\n\n"),
    activeSkills: [...blocks.keys()],
    cleanMessage: invoked.length > 0 ? invocation.args || `执行 ${invoked.join("、")} 技能` : text,
  };
}

function catalogEntry(skill: SkillDefinition): SkillCatalogEntry {
  const { name, description, trigger, doNotTrigger, filePath, skillDir } = skill;
  const { allowedTools, requiredTools, maxTurns } = skill;
  return {
    name,
    description,
    trigger,
    doNotTrigger,
    filePath,
    skillDir,
    allowedTools,
    requiredTools,
    maxTurns,
  };
}
