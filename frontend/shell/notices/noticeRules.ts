import { type Notice, type NoticeTier, payloadText } from "./Notice.ts";

export interface NoticeFeedbackRule {
  label: string;
  action: "drop" | "degrade";
  degradeTo?: NoticeTier;
  matches(notice: Notice, now: number): boolean;
}

/** What the user is doing at one moment. */
export interface NoticeGateContext {
  now: number;
  mainWindowFocused: boolean;
  currentConversationId: string | null;
  petState: "off" | "v2_with_bubble";
  /** The name of another application that fills the screen. */
  fullscreenApp: string | null;
  recentL2Count: { windowStart: number; count: number };
  userFeedbackHistory: NoticeFeedbackRule[];
}

export function defaultContext(now: number): NoticeGateContext {
  return {
    now,
    mainWindowFocused: true,
    currentConversationId: null,
    petState: "off",
    fullscreenApp: null,
    recentL2Count: { windowStart: 0, count: 0 },
    userFeedbackHistory: [],
  };
}

export type NoticeDecision =
  | { action: "allow" }
  | { action: "drop" | "queue_inbox"; reason: string }
  | { action: "degrade_tier"; reason: string; to: NoticeTier };

export type NoticeChannel =
  "chat_card" | "system_notification" | "menubar" | "sidebar_badge" | "main_window_toast" | "pet_bubble";

export interface NoticeTarget {
  channel: NoticeChannel;
  conversationId?: string;
}

const menubar: NoticeTarget = { channel: "menubar" };
const notification: NoticeTarget = { channel: "system_notification" };

/** Whether the notice may disturb the user now. */
export function filter(notice: Notice, context: NoticeGateContext, isQuotaOpen: boolean): NoticeDecision {
  if (notice.tier === "L1") return { action: "allow" };
  if (context.fullscreenApp) {
    const action = notice.tier === "L3" ? "drop" : "queue_inbox";
    return { action, reason: `fullscreen:${context.fullscreenApp}` };
  }
  for (const rule of context.userFeedbackHistory) {
    if (!rule.matches(notice, context.now)) continue;
    const reason = `rule:${rule.label}`;
    if (rule.action === "drop") return { action: "drop", reason };
    if (rule.degradeTo) return { action: "degrade_tier", reason, to: rule.degradeTo };
  }
  if (notice.tier === "L2" && !isQuotaOpen) return { action: "queue_inbox", reason: "l2_quota_exceeded" };
  return { action: "allow" };
}

/** Where the notice is shown. */
export function route(notice: Notice, context: NoticeGateContext): NoticeTarget[] {
  if (notice.tier === "L3") return [menubar];
  if (!context.mainWindowFocused) {
    const bubble: NoticeTarget[] = context.petState === "v2_with_bubble" ? [{ channel: "pet_bubble" }] : [];
    return [...bubble, ...(notice.tier === "L1" ? [notification] : []), menubar];
  }
  const conversationId = payloadText(notice, "conversationId");
  if (!conversationId) return [{ channel: "main_window_toast" }, menubar];
  if (conversationId !== context.currentConversationId) return [{ channel: "sidebar_badge", conversationId }];
  return [{ channel: "chat_card", conversationId }, notification, menubar];
}

/** The unobtrusive places in which a notice is counted while it waits in the inbox. */
export function silentTargets(notice: Notice): NoticeTarget[] {
  const conversationId = payloadText(notice, "conversationId");
  return conversationId ? [menubar, { channel: "sidebar_badge", conversationId }] : [menubar];
}
