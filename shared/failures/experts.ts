export const expertFailures = {
  "experts.unavailable": [
    "当前会话绑定的专家「{name}」不可用。请退出专家模式或重新选择该专家。",
    "The expert “{name}” answers this conversation, but is not available. Dismiss it, or choose it again.",
  ],
  "experts.withoutPrompt": [
    "当前会话绑定的专家「{name}」缺少 systemPrompt，已拒绝回退到通用助手。",
    "The expert “{name}” has no instructions, so it cannot answer. Add them in the toolbox, or dismiss the expert.",
  ],
} as const;
