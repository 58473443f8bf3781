import type { Translated } from "../Translated.ts";

export const chatZhCN = {
  defaultConversationTitle: "新对话",
  /** Both follow the turn in the notice about an interrupted conversation. */
  interruptedWhileTool: "执行工具时中断",
  interruptedWhileWaiting: "等待回复时中断",
  messageNotSaved: "有一条消息无法保存",
  welcomeTitle: "让外贸工作，从一句话开始",
  /** The words of the title that stand out, in both editions. */
  welcomeTitleHighlight: "一句话",
  welcomePlaceholder: "输入你的工作任务，例如：找三家越南的五金采购商，并写一封开发信",
} as const;

export const chatEnUS: Translated<typeof chatZhCN> = {
  defaultConversationTitle: "New chat",
  interruptedWhileTool: "while running a tool",
  interruptedWhileWaiting: "while waiting for an answer",
  messageNotSaved: "A message could not be saved",
  welcomeTitle: "Export work, starting from a single sentence",
  welcomeTitleHighlight: "a single sentence",
  welcomePlaceholder:
    "Enter your work task, e.g. find three hardware buyers in Vietnam and draft an introduction email",
};
