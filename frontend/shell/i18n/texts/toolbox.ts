import type { Translated } from "../Translated.ts";

export const toolboxZhCN = {
  agents: "专家",
} as const;

export const toolboxEnUS: Translated<typeof toolboxZhCN> = {
  agents: "Experts",
};
