import type { Translated } from "../Translated.ts";

export const conversationViewZhCN = {
  history: {
    empty: "这个对话还没有内容",
    unreadable: "更早的消息暂时无法读取。",
    damaged: "部分历史消息已损坏，无法显示。",
    jumpToLatest: "回到最新消息",
  },
  context: {
    tooltip: "上下文用量：{value}",
    tooltipUnknown: "上下文用量未知",
    input: "输入",
    output: "输出",
    cacheRead: "缓存读取",
    cacheWrite: "缓存写入",
    total: "Token 合计",
    cost: "费用",
    label: "上下文",
    cacheHitRate: "缓存命中率",
  },
  todo: {
    progress: "任务进度 {completed}/{total}",
    runningTitle: "正在进行",
    activeForm: "{form}",
  },
} as const;

export const conversationViewEnUS: Translated<typeof conversationViewZhCN> = {
  history: {
    empty: "No messages yet",
    unreadable: "Older messages cannot be read right now.",
    damaged: "Some older messages are damaged and cannot be shown.",
    jumpToLatest: "Go to the newest message",
  },
  context: {
    tooltip: "Context used: {value}",
    tooltipUnknown: "Context use unknown",
    input: "Input",
    output: "Output",
    cacheRead: "Cache read",
    cacheWrite: "Cache write",
    total: "Total tokens",
    cost: "Cost",
    label: "Context",
    cacheHitRate: "Cache hit rate",
  },
  todo: {
    progress: "Progress {completed}/{total}",
    runningTitle: "In progress",
    activeForm: "{form}",
  },
};
