import { type ExpertPackage, isDefaultAssistantAgent } from "../../../shared/experts.ts";
import type { ProductEditionPolicy } from "../../edition/editionPolicies.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";
import type { ConversationExecutionStrategy } from "../runs/ConversationExecutionStrategyResolver.ts";

/** An expert that comes with skills needs to know them; others keep to their role. */
export function executionCanBrowseSkillCatalog(execution: ConversationExecutionStrategy): boolean {
  return execution.kind === "general" || execution.expert.skills.length > 0;
}

/** The experts whom the one that answers may ask. */
export function otherExperts(
  agents: readonly ExpertPackage[] = [],
  execution: ConversationExecutionStrategy,
): ExpertPackage[] {
  const own = execution.kind === "expert" ? execution.expert.name : undefined;
  return agents.filter((agent) => agent.name && agent.name !== own && !isDefaultAssistantAgent(agent));
}

/** What the session can do, so that the assistant need not guess. */
export function buildCapabilityContext(
  { provider, model, agents, skillCatalog = [] }: BackendChatRequest,
  execution: ConversationExecutionStrategy,
  edition: ProductEditionPolicy,
): string {
  const expert = execution.kind === "expert" ? execution.expert : undefined;
  const providerName = provider.name || provider.id;
  const experts = otherExperts(agents, execution).map(({ name }) => name);
  return [
    "## 当前会话能力",
    `- 当前模型：${expert?.model || model}${providerName && `（${providerName}）`}`,
    `- 当前执行身份：${expert ? `单专家「${expert.name}」。记忆中的更正优先于专家说明。` : "通用助手"}`,
    `- ${edition.capabilitySummary}`,
    `- 可用 subagent 专家：${experts.join("、") || "无（可用内置角色 scout/researcher/worker/reviewer/oracle/delegate）"}`,
    executionCanBrowseSkillCatalog(execution) && skillCatalog.length > 0
      ? "- 技能：可用的列在「## 本轮可用技能」，已激活的正文在本轮消息末尾的「## 本轮已激活技能」；技能问题只依据这两处回答，不调用 `skill_manage`，不把 JSON 参数当作技能名。记忆中的更正优先于技能。"
      : "- 技能：本轮没有挂载技能列表；不要猜测回答关于技能的问题，也不要调用 `skill_manage`。",
  ].join("\n");
}
