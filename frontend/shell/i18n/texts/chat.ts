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
  inputPlaceholder: "继续输入…",
  inputPlaceholderMidTask: "任务进行中，可以继续输入，消息会排队发送…",
  inputPlaceholderBusy: "暂时不能输入",
  removeImage: "移除图片",
  removeFile: "移除“{name}”",
  /** On an attachment that goes by its path instead of a copy. */
  pathReference: "路径引用",
  setupRequired: "先连接一个 AI 模型",
  setupRequiredDesc: "连接后就可以发送消息，已输入的内容会保留。",
  setupButton: "去配置",
  setupGuide: "如何获取 API Key",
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
  inputPlaceholder: "Write a message…",
  inputPlaceholderMidTask: "The task is running. What you write now is queued…",
  inputPlaceholderBusy: "Input is not possible right now",
  removeImage: "Remove image",
  removeFile: "Remove “{name}”",
  pathReference: "by path",
  setupRequired: "Connect an AI model first",
  setupRequiredDesc: "Then you can send messages. What you have typed stays.",
  setupButton: "Set up",
  setupGuide: "How to get an API key",
};
