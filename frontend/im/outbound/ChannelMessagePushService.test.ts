import { expect, test } from "vitest";
import type { ChannelPushRequest } from "../../../shared/runEvents.ts";
import { initLanguage } from "../../shell/i18n/language.ts";
import type { IMChannel, IMSession } from "../store/IMChannel.ts";
import { ChannelMessagePushService, type PushTarget } from "./ChannelMessagePushService.ts";

initLanguage("en-US");

const channel = (id: string, platform: string, members: Partial<IMChannel> = {}) =>
  ({
    id,
    platform,
    name: id,
    enabled: true,
    defaultPushChatIds: [],
    defaultPushUserIds: [],
    ...members,
  }) as unknown as IMChannel;
const session = (key: string, channelId: string, lastActiveAt: number, isDirect = true) =>
  ({
    key,
    channelId,
    lastActiveAt,
    isDirect,
    chatId: `chat-${key}`,
    userId: `user-${key}`,
    conversationId: `conv-${key}`,
  }) as IMSession;

const channels = [
  channel("销售", "feishu", { defaultPushChatIds: ["a", " a ", "b"], defaultPushUserIds: [""] }),
  channel("old", "feishu", { enabled: false }),
  channel("ops", "slack"),
  channel("sup", "slack"),
  channel("bare", "wecom"),
];
const sessions = [session("1", "ops", 1), session("2", "ops", 3, false), session("3", "ops", 2)];

test.each<[Partial<ChannelPushRequest> & { targetType?: string }, string[] | string]>([
  [{ channel: "feishu" }, ["chat a", "chat b"]],
  [{ channel: " OPS " }, ["chat chat-2"]],
  [{ channel: "ops", originConversationId: "conv-1" }, ["user user-1"]],
  [{ channel: "ops", targetType: "session", targetId: "chat-3" }, ["user user-3"]],
  [{ channel: "ops", targetType: "session", targetId: "9" }, "找不到会话“9”"],
  [{ channel: "bare", targetType: "user", targetId: " li " }, ["user li"]],
  [{ channel: "bare", targetType: "user" }, "user 目标必须提供 target_id。"],
  [{ channel: "bare" }, "频道「bare」尚未配置主动推送目标"],
  [{ channel: "slack" }, "“slack”匹配到多个渠道，请改用渠道 ID：ops (ops)、sup (sup)"],
  [{ channel: "old" }, "渠道「old」当前未启用。"],
  [{ channel: "x" }, "找不到渠道“x”"],
  [{}, "有多个可用渠道，请指定名称或 ID：销售 (销售)、"],
  [{ channel: "ops", message: "  " }, "发送内容不能为空。"],
  [{ channel: "ops", message: "x".repeat(20_001) }, "发送内容超过 20000 个字符"],
  [{ channel: "ops", message: "x".repeat(20_001), isTaskResult: true }, ["chat chat-2"]],
  [{ channel: "old", isTaskResult: true }, "The channel “old” is switched off."],
])("%j", async (request, outcome) => {
  const reached: string[] = [];
  const send = async (_: IMChannel, __: string, ___: string | undefined, { type, id }: PushTarget) => {
    reached.push(`${type} ${id}`);
    return { success: true, message: "" };
  };
  const service = new ChannelMessagePushService({ snapshot: () => ({ channels, sessions }) }, { send });
  const result = await service.execute({
    action: "send",
    message: "日报",
    originConversationId: "",
    ...request,
  } as ChannelPushRequest);
  if (typeof outcome === "string")
    expect([result.message, reached]).toEqual([expect.stringContaining(outcome), []]);
  else expect([result.success, reached]).toEqual([true, outcome]);
});
