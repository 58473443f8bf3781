import { isDefaultAssistantAgent } from "../../../shared/experts.ts";
import type { ProductEditionPolicy } from "../../edition/editionPolicies.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";
import type { ConversationExecutionStrategy } from "../runs/ConversationExecutionStrategyResolver.ts";

/** An expert that comes with skills needs the list of skills. Others don't get it, so that they keep to their role. */
export function executionCanBrowseSkillCatalog(execution: ConversationExecutionStrategy): boolean {
  return execution.kind === "general" || execution.expert.skills.length > 0;
}

/** What the session can do, so that the assistant need not guess. */
export function buildCapabilityContext(
  { provider, model, agents = [], skillCatalog = [] }: BackendChatRequest,
  execution: ConversationExecutionStrategy,
  edition: ProductEditionPolicy,
): string {
  const expert = execution.kind === "expert" ? execution.expert : undefined;
  const providerName = provider.name || provider.id;
  const experts = agents
    .filter((agent) => agent.name && !isDefaultAssistantAgent(agent))
    .map(({ name }) => name);
  return [
    "## 当前会话能力",
    `- 当前模型：${expert?.model || model}${providerName && `（${providerName}）`}`,
    `- 当前执行身份：${expert ? `单专家「${expert.name}」` : "通用助手"}`,
    `- ${edition.capabilitySummary}`,
    `- 可用 subagent 专家：${(!expert && experts.join("、")) || "无（可用内置角色 scout/researcher/worker/reviewer/oracle/delegate）"}`,
    executionCanBrowseSkillCatalog(execution) && skillCatalog.length > 0
      ? "- 技能：可用技能的列表在「## 本轮可用技能」，本轮已激活技能的正文在本轮消息末尾的「## 本轮已激活技能」；关于技能的问题只依据这两处回答，不要调用 `skill_manage`，也不要把 JSON 参数当作技能名。"
      : "- 技能：本轮没有挂载技能列表；不要猜测回答关于技能的问题，也不要调用 `skill_manage`。",
  ].join("\n");
}
