import type { ExpertPackage } from "../../../shared/experts.ts";
import type { SkillCatalogEntry } from "../../../shared/run.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { useSettingsStore } from "../../settings/settingsStore.ts";
import { ExpertSkillBindingResolver } from "../identity/ExpertSkillBindingResolver.ts";
import { runSources } from "../runSources.ts";
import type { SkillDefinition, SkillLibrary } from "./SkillLibrary.ts";
import { readSlashInvocation } from "./slashInvocation.ts";

export interface SkillContext {
  /** What the model may load in this run. */
  skillCatalog: SkillCatalogEntry[];
  /** The instructions of the skills that are active from the start; empty without any. */
  activeSkillInstructions: string;
  activeSkills: string[];
  /** The user's text as the model reads it, without the calls of skills. */
  cleanMessage: string;
}

/** Calling a skill that is switched off switches it on, for good. */
export async function buildSkillContext(
  text: string,
  conversationId: string,
  workspacePath: string | null,
  expert?: ExpertPackage,
): Promise<SkillContext> {
  const { skills } = runSources();
  // Without those of the folder the run still has the others.
  await skills.prepareForRun(workspacePath).catch(() => {});

  const invocation = readSlashInvocation(text);
  enableSkills(invocation.names);
  const { disabledSkills } = useSettingsStore.getState();
  const visible = skills
    .getAvailableSkills()
    .filter(({ name, userInvocable }) => userInvocable !== false && !disabledSkills.includes(name));

  const resolve = (name: string) =>
    skills.getSkill(name) ?? skills.getSkill(visible.find(({ command }) => command === name)?.name ?? "");
  const blocks = new Map<string, string>();
  const activate = (name: string, args: string, reason: string): boolean => {
    const skill = resolve(name);
    if (skill && !blocks.has(skill.name)) {
      blocks.set(skill.name, instructionBlock(skills, skill, args, reason, conversationId));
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
    skillCatalog: visible.flatMap(({ name }) => catalogEntry(skills.getSkill(name))),
    activeSkillInstructions: blocks.size > 0 ? `## 本轮已激活技能\n${[...blocks.values()].join("\n\n")}` : "",
    activeSkills: [...blocks.keys()],
    cleanMessage: invoked.length > 0 ? invocation.args || `执行 ${invoked.join("、")} 技能` : text,
  };
}

function enableSkills(names: string[]): void {
  const { disabledSkills, toggleSkillEnabled } = useSettingsStore.getState();
  for (const name of new Set(names)) if (disabledSkills.includes(name)) toggleSkillEnabled(name);
}

function instructionBlock(
  skills: SkillLibrary,
  { name, content, skillDir }: SkillDefinition,
  args: string,
  reason: string,
  conversationId: string,
): string {
  const instructions = skills.substituteVariables(content, args, skillDir, conversationId);
  return `### ${name}\n来源：${reason}\n${instructions}`;
}

/** A skill without a file of its own can't be loaded later. */
function catalogEntry(skill: SkillDefinition | undefined): SkillCatalogEntry[] {
  if (!skill?.filePath || !skill.skillDir) return [];
  const { name, description, trigger, doNotTrigger, filePath, skillDir } = skill;
  const { allowedTools, requiredTools, maxTurns } = skill;
  return [
    {
      name,
      description,
      trigger,
      doNotTrigger,
      filePath,
      skillDir,
      allowedTools,
      requiredTools,
      maxTurns,
    },
  ];
}
