import type { Translated } from "../Translated.ts";

export const conversationListZhCN = {
  sidebar: {
    conversationCompleted: "对话已完成",
    conversationNeedsAttention: "对话需要处理",
    conversationRunning: "对话进行中",
    automationWorkspace: "定时任务空间",
    showRemainingConversations: "显示剩余 {count} 个会话",
  },
} as const;

export const conversationListEnUS: Translated<typeof conversationListZhCN> = {
  sidebar: {
    conversationCompleted: "Conversation completed",
    conversationNeedsAttention: "Conversation needs attention",
    conversationRunning: "Conversation in progress",
    automationWorkspace: "Scheduled task workspace",
    showRemainingConversations: "Show {count} more {count:conversation|conversations}",
  },
};
