import type { Translated } from "../Translated.ts";

export const commonZhCN = {
  confirm: "确定",
  cancel: "取消",
  /** In brackets, the result of a tool call that was cut short. */
  canceled: "已取消",
  close: "关闭",
  save: "保存",
  delete: "删除",
  retry: "重试",
  quit: "退出 TavoAgent",
  loading: "加载中…",
  slogan: "让每一个岗位，都有一个 AI 搭档",
  userStoppedConversation: "您已停止本次回答",
  terminationMaxOutputTokens: "回答达到长度上限，后面的内容没有生成。可以让它继续。",
  terminationToolCalls: "模型在等待工具结果时结束了回答",
  terminationMaxTurns: "已达到本次任务的步骤上限。可以让它继续。",
  terminationNetworkError: "网络连接中断，回答没有完成",
  terminationError: "出现错误，回答没有完成",
  terminationUnknown: "回答意外结束",
} as const;

export const commonEnUS: Translated<typeof commonZhCN> = {
  confirm: "OK",
  cancel: "Cancel",
  canceled: "Canceled",
  close: "Close",
  save: "Save",
  delete: "Delete",
  retry: "Try again",
  quit: "Quit TavoAgent",
  loading: "Loading…",
  slogan: "An AI partner for every role",
  userStoppedConversation: "You stopped this answer",
  terminationMaxOutputTokens: "The answer reached its length limit and was cut off. You can ask it to go on.",
  terminationToolCalls: "The model ended its answer while waiting for tool results",
  terminationMaxTurns: "This task has reached its step limit. You can ask it to go on.",
  terminationNetworkError: "The connection broke before the answer was complete",
  terminationError: "An error ended the answer before it was complete",
  terminationUnknown: "The answer ended unexpectedly",
};
