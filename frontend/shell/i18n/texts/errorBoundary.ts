import type { Translated } from "../Translated.ts";

export const errorBoundaryZhCN = {
  renderError: "这部分内容无法显示",
  loadError: "这个页面没能加载",
  messageError: "这条消息无法显示。",
  unknownError: "未知错误",
} as const;

export const errorBoundaryEnUS: Translated<typeof errorBoundaryZhCN> = {
  renderError: "This part cannot be shown",
  loadError: "This page could not be loaded",
  messageError: "This message cannot be shown.",
  unknownError: "Unknown error",
};
