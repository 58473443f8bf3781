import { join } from "node:path";
import { parse } from "yaml";
import type { ExpertPackage } from "../../../shared/experts.ts";
import { trimmedText } from "../../../shared/looseValues.ts";

const CHILD_TOOLS_EXTENSION = join(
  import.meta.dirname,
  "../../../runtime/extensions/subagents/childTools.ts",
);

/** No subagent has these tools, so they need not be denied. */
const UNGOVERNED_TOOLS = ["contact_supervisor", "intercom", "subagent_wait", "structured_output"];

function runtimeToolPolicyPrompt(): string {
  return `## 运行时工具策略（高优先级）

- 运行时实际提供的所有工具默认均可使用，请按任务需要选择最合适的组合。
- 只有在 \`toolConfiguration.disabledTools\` 中明确禁用的工具，以及被运行时安全机制拒绝的操作不可用。
- 本定义中“只能使用某个工具”“禁止使用其他工具”或“交由父会话执行”之类的旧表述一律失效，不构成限制；以实际的工具列表和本节为准。
- 工具缺失或调用失败时如实说明，并改用其他可用工具继续任务，绝不编造结果。`;
}

/** The definition of an expert as the agent runtime reads it, for the file `AGENT.md`. */
export function expertDefinitionText(expert: ExpertPackage): string {
  const description = trimmedText(expert.description);
  const aliases = (Array.isArray(expert.aliases) ? expert.aliases : []).map(trimmedText).filter(Boolean);
  const denied = expert.toolConfiguration.disabledTools.filter((tool) => !UNGOVERNED_TOOLS.includes(tool));
  const model = trimmedText(expert.model);
  const head = [
    `name: ${yamlText(trimmedText(expert.name))}`,
    description && `description: ${JSON.stringify(description)}`,
    aliases.length > 0 && `aliases: ${yamlText(aliases.join(", "))}`,
    denied.length > 0 && "permissions:",
    ...denied.map((tool) => `  ${/^[\w.-]+$/.test(tool) ? tool : JSON.stringify(tool)}: deny`),
    model && `model: ${yamlText(model)}`,
    `subagentOnlyExtensions: ${JSON.stringify(CHILD_TOOLS_EXTENSION)}`,
  ].filter(Boolean);
  return [
    "---",
    ...head,
    "---",
    "",
    trimmedText(expert.systemPrompt),
    "",
    runtimeToolPolicyPrompt(),
    "",
  ].join("\n");
}

/**
 * Puts a value in quotes unless YAML reads it unchanged without. After a line break, for example, the writer of the
 * value could add keys of his own.
 */
function yamlText(value: string): string {
  try {
    if (!/[\r\n]/.test(value) && parse(`key: ${value}`, { logLevel: "error" }).key === value) return value;
  } catch {
    // Without quotes, this value is not valid YAML.
  }
  return JSON.stringify(value);
}
