import { expect, test } from "vitest";
import type { ChannelAddress, ChannelPushRequest } from "../../../shared/runEvents.ts";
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

test.each<[Partial<ChannelPushRequest> & ChannelAddress, string[] | string]>([
  [{ channel: "feishu" }, ["user me"]],
  [{ channel: "feishu", targetType: "channel_default" }, ["chat a", "chat b"]],
  [{ channel: "sup" }, ["user user-5"]],
  [{ channel: "sup", targetType: "channel_default" }, ["user user-5"]],
  [{ channel: " OPS " }, "渠道「ops」还不知道哪个账号是用户本人"],
  [{ channel: "ops", targetType: "channel_default" }, "渠道「ops」还不知道哪个账号是用户本人"],
  [{ channel: "ops", targetType: "session", targetId: "chat-3" }, ["user user-3"]],
  [{ channel: "ops", targetType: "session", targetId: "9" }, "找不到会话“9”"],
  [{ channel: "sup", targetType: "user", targetId: "Anna" }, "“Anna”是名字，不是 ID"],
  [{ channel: "bare", targetType: "user", targetId: " li " }, ["user li"]],
  [{ channel: "bare", targetType: "user" }, "user 目标必须提供 target_id。"],
  [{ channel: "slack" }, "“slack”匹配到多个渠道，请改用渠道 ID：ops (ops)、sup (sup)"],
  [{ channel: "old" }, "渠道「old」当前未启用。"],
  [{ channel: "x" }, "找不到渠道“x”。可用的渠道：销售 (销售)、ops (ops)、"],
  // The user is known in two, and has written in one.
  [{}, ["user user-5"]],
  [{ targetType: "session", targetId: "3" }, ["user user-3"]],
  [{ targetType: "session", targetId: "chat-3" }, "有多个可用渠道，请指定名称或 ID：销售 (销售)、"],
  [{ channel: "ops", message: "  " }, "发送内容不能为空。"],
  [{ channel: "sup", message: "x".repeat(20_001) }, "发送内容超过 20000 个字符"],
  [{ channel: "sup", message: "x".repeat(20_001), isTaskResult: true }, ["user user-5"]],
  [{ channel: "old", isTaskResult: true }, "The channel “old” is switched off."],
])("%j", async (request, outcome) => {
  const reached: string[] = [];
  const send = async (_: IMChannel, __: string, ___: string | undefined, { type, id }: PushTarget) => {
    reached.push(`${type} ${id}`);
    return { success: true, message: "" };
  };
  const service = new ChannelMessagePushService({ snapshot: () => ({ channels, sessions }) }, { send });
  const result = await service.execute({ action: "send", message: "日报", ...request } as ChannelPushRequest);
  if (typeof outcome === "string")
    expect([result.message, reached]).toEqual([expect.stringContaining(outcome), []]);
  else expect([result.success, reached]).toEqual([true, outcome]);
});

test("what does not reach the user on one platform reaches him on another", async () => {
  const tried: string[] = [];
  const send = async ({ id }: IMChannel) => ({ success: tried.push(id) > 1, message: id });
  const service = new ChannelMessagePushService({ snapshot: () => ({ channels, sessions }) }, { send });
  expect(await service.execute({ action: "send", message: "日报" })).toEqual({
    success: true,
    message: "✅ 已发给 me (用户本人, 销售)",
  });
  expect(tried).toEqual(["sup", "销售"]);
});

test("no chat is missing without a word, and all of a named channel are listed", async () => {
  const many = Array.from({ length: 12 }, (_, key) => session(`c${key}`, "ops", key));
  const service = new ChannelMessagePushService(
    { snapshot: () => ({ channels, sessions: many }) },
    { send: () => Promise.reject() },
  );
  const chatsIn = async (named?: string) => {
    const { message } = await service.execute({ action: "list", channel: named });
    return [message.match(/key=/g)?.length, /还有 \d+ 个会话.*/.exec(message)?.[0]];
  };
  expect(await chatsIn()).toEqual([10, "还有 2 个会话没有列出：list 时填写 channel=ops 就全部列出"]);
  expect(await chatsIn("ops")).toEqual([12, undefined]);
});

test("the agent is told who the user is, and whom he has not chosen", async () => {
  const service = new ChannelMessagePushService(
    { snapshot: () => ({ channels, sessions }) },
    { send: () => Promise.reject() },
  );
  const { message } = await service.execute({ action: "list" });
  const lines = message.split("\n").map((line) => line.replace(/ \| (最近|status)=.*/, ""));
  expect(lines).toEqual(
    expect.arrayContaining([
      "  - 用户本人：尚未指定",
      "  - [群聊，其他人] Anna | key=2 | chat=chat-2",
      "  - 用户本人：Anna",
      "  - [用户允许的人] Anna | key=4 | chat=chat-4",
      "  - [用户本人] Anna | key=5 | chat=chat-5",
    ]),
  );
  const others = async (address: ChannelAddress) =>
    (await service.execute({ action: "recipients", channel: "sup", ...address })).others;
  expect(await others({})).toEqual([]);
  expect(await service.execute({ action: "recipients", channel: "sup" })).toMatchObject({
    message: "Anna (用户本人, sup)",
  });
  expect(await others({ targetType: "session", targetId: "chat-5" })).toEqual([]);
  expect(await others({ targetType: "chat", targetId: "chat-4" })).toEqual(["Anna (sup)"]);
  expect(await others({ channel: "ops", targetType: "session", targetId: "3" })).toEqual([
    expect.stringMatching(/^Anna \(ops, last in touch 1970.*:00\) ≠ Anna$/),
  ]);
  expect(await others({ channel: "ops", targetType: "session", targetId: "2" })).toEqual([
    "group chat chat-2 (ops)",
  ]);
});
