import type { Translated } from "../Translated.ts";

export const conversationListZhCN = {
  sidebar: {
    conversationCompleted: "对话已完成",
    conversationNeedsAttention: "对话需要处理",
    conversationRunning: "对话进行中",
    messagesWaiting: "{count} 条待发",
    messagesWaitingTitle: "打开这个对话，排队的消息才会发出",
    automationWorkspace: "定时任务空间",
    showRemainingConversations: "显示剩余 {count} 个对话",
  },
} as const;

export const conversationListEnUS: Translated<typeof conversationListZhCN> = {
  sidebar: {
    conversationCompleted: "Conversation completed",
    conversationNeedsAttention: "Conversation needs attention",
    conversationRunning: "Conversation in progress",
    messagesWaiting: "{count} queued",
    messagesWaitingTitle: "Queued messages go out while this chat is open",
    automationWorkspace: "Scheduled task workspace",
    showRemainingConversations: "Show {count} more {count:chat|chats}",
  },
};
