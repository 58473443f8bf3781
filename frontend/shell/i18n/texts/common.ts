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
};
