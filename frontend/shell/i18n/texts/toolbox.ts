import type { Translated } from "../Translated.ts";

export const toolboxZhCN = {
  title: "工具箱",
  agents: "专家",
  agentSamplePrompts: "可以这样开始",
} as const;

export const toolboxEnUS: Translated<typeof toolboxZhCN> = {
  title: "Toolbox",
  agents: "Experts",
  agentSamplePrompts: "You could begin with",
};
