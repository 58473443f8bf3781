import type { Translated } from "../Translated.ts";

export const toolboxZhCN = {
  title: "工具箱",
  agents: "专家",
  skillPatchGroupLabel: "已更新技能",
  skillPatchCount: "{count} 处修改",
  agentSamplePrompts: "可以这样开始",
} as const;

export const toolboxEnUS: Translated<typeof toolboxZhCN> = {
  title: "Toolbox",
  agents: "Experts",
  skillPatchGroupLabel: "Updated the skill",
  skillPatchCount: "changes: {count}",
  agentSamplePrompts: "You could begin with",
};
