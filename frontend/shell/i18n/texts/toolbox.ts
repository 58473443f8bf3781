import type { Translated } from "../Translated.ts";

export const toolboxZhCN = {
  agents: "专家",
  agentSamplePrompts: "可以这样开始",
} as const;

export const toolboxEnUS: Translated<typeof toolboxZhCN> = {
  agents: "Experts",
  agentSamplePrompts: "You could begin with",
};
