import type { Translated } from "../Translated.ts";

export const chatZhCN = {
  welcomeTitle: "让外贸工作，从一句话开始",
  /** The words of the title that stand out, in both editions. */
  welcomeTitleHighlight: "一句话",
  welcomePlaceholder: "输入你的工作任务，例如：找三家越南的五金采购商，并写一封开发信",
} as const;

export const chatEnUS: Translated<typeof chatZhCN> = {
  welcomeTitle: "Export work, starting from a single sentence",
  welcomeTitleHighlight: "a single sentence",
  welcomePlaceholder:
    "Enter your work task, e.g. find three hardware buyers in Vietnam and draft an introduction email",
};
