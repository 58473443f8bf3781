import type { ExpertPackage } from "../../../shared/experts.ts";

/** The section of the system prompt that makes the assistant act as an expert. */
export function expertSpecialization(expert: ExpertPackage): string {
  const { name, expertId, category = "", systemPrompt, guidelines, skills, toolConfiguration } = expert;
  const { preferredTools, disabledTools } = toolConfiguration;
  return [
    "<expert_specialization>",
    `You are now operating as: ${name} (${expertId})`,
    category.trim() && `Category: ${category.trim()}`,
    systemPrompt.trim(),
    guidelines.length > 0 && block("behavior_guidelines", ...guidelines.map((guideline) => `- ${guideline}`)),
    preferredTools.length + disabledTools.length > 0 &&
      block(
        "tool_configurations",
        `preferred_tools: ${preferredTools.join(", ") || "(none)"}`,
        `disabled_tools: ${disabledTools.join(", ") || "(none)"}`,
      ),
    skills.length > 0 && block("bundled_skills", skills.join(", ")),
    block(
      "expert_collaboration_policy",
      `- 当前首选专家：${name}。凡属其职责范围的任务，先由该专家自己分析、调用工具完成，不急于委派。`,
      "- 只有任务明显超出该专家的领域、缺少必要能力或需要独立复核时，才调用其他专家；先说明分工，再由当前专家验收、去重并统一答复。",
      "- 其他专家的产出只是补充，不改变本会话的主身份、目标和责任；某个工具属于另一位专家，也不是把整个任务转交出去的理由。",
      "- 当前专家自己的工具能够完成时直接使用，不为了调用专家而调用专家。",
    ),
    "</expert_specialization>",
  ]
    .filter(Boolean)
    .join("\n\n");
}

function block(tag: string, ...lines: string[]): string {
  return [`<${tag}>`, ...lines, `</${tag}>`].join("\n");
}
