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
    allowedUsers: [],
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
    userName: "Anna",
    conversationId: `conv-${key}`,
  }) as IMSession;

const channels = [
  channel("销售", "feishu", {
    ownerId: "me",
    defaultPushChatIds: ["a", " a ", "b"],
    defaultPushUserIds: [""],
  }),
  channel("old", "feishu", { enabled: false }),
  channel("ops", "slack"),
  channel("sup", "slack", { ownerId: "user-5", allowedUsers: ["user-4"] }),
  channel("bare", "wecom"),
];
const sessions = [
  session("1", "ops", 1),
  session("2", "ops", 3, false),
  session("3", "ops", 2),
  session("4", "sup", 4),
  session("5", "sup", 1),
];

test.each<[Partial<ChannelPushRequest> & Record<string, unknown>, string[] | string]>([
  [{ channel: "feishu" }, ["chat a", "chat b"]],
  [{ channel: "feishu", mayReach: "user" }, ["user user-5"]],
  [{ channel: "sup" }, ["user user-5"]],
  [{ channel: "sup", targetType: "recent_session" }, ["user user-5"]],
  [{ channel: " OPS " }, "频道「ops」尚未配置主动推送目标"],
  [{ channel: "ops", targetType: "recent_session" }, "频道「ops」尚未配置主动推送目标"],
  [{ channel: "ops", targetType: "session", targetId: "chat-3" }, ["user user-3"]],
  [{ channel: "ops", targetType: "session", targetId: "9" }, "找不到会话“9”"],
  [{ channel: "sup", targetType: "session", targetId: "9", isTaskResult: true }, ["user user-5"]],
  [{ channel: "sup", targetType: "user", targetId: "Anna" }, "“Anna”是名字，不是 ID"],
  [{ channel: "ops", targetType: "user", targetId: "user-1", mayReach: "known" }, "只能发给用户本人"],
  [{ channel: "sup", targetType: "chat", targetId: "chat-4", mayReach: "known" }, ["chat chat-4"]],
  [{ channel: "feishu", mayReach: "known" }, ["chat a", "chat b"]],
  [{ channel: "bare", targetType: "user", targetId: " li " }, ["user li"]],
  [{ channel: "bare", targetType: "user" }, "user 目标必须提供 target_id。"],
  [{ channel: "slack" }, "“slack”匹配到多个渠道，请改用渠道 ID：ops (ops)、sup (sup)"],
  [{ channel: "old" }, "渠道「old」当前未启用。"],
  [{ channel: "x" }, "找不到渠道“x”"],
  [{}, "有多个可用渠道，请指定名称或 ID：销售 (销售)、"],
  [{ channel: "ops", message: "  " }, "发送内容不能为空。"],
  [{ channel: "sup", message: "x".repeat(20_001) }, "发送内容超过 20000 个字符"],
  [{ channel: "sup", message: "x".repeat(20_001), isTaskResult: true }, ["user user-5"]],
  [{ channel: "old", isTaskResult: true }, "The channel “old” is switched off."],
])("%j", async (request, outcome) => {
  const reached: string[] = [];
  const send = async (_: IMChannel, __: string, ___: object, { type, id }: PushTarget) => {
    reached.push(`${type} ${id}`);
    return { success: true, message: "" };
  };
  const service = new ChannelMessagePushService({ snapshot: () => ({ channels, sessions }) }, { send });
  const result = await service.execute({ action: "send", message: "日报", ...request } as ChannelPushRequest);
  if (typeof outcome === "string")
    expect([result.message, reached]).toEqual([expect.stringContaining(outcome), []]);
  else expect([result.success, reached]).toEqual([true, outcome]);
});

test("a task gets its channel's id, however the agent has named the channel, and the chat in which it was asked for", async () => {
  const service = new ChannelMessagePushService(
    { snapshot: () => ({ channels, sessions }) },
    { send: () => Promise.reject() },
  );
  const find = (channel?: string) =>
    service.execute({ action: "find", channel, originConversationId: "conv-5" });
  expect(await find("feishu")).toMatchObject({ success: true, channelId: "销售" });
  expect(await find("x")).toMatchObject({ success: false });
  expect(await find()).toMatchObject({ channelId: "sup", sessionKey: "5" });
});
