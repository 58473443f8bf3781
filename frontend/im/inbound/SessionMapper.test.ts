import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { channelWithId, useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel } from "../store/IMChannel.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";
import { SessionMapper } from "./SessionMapper.ts";

const mapper = new SessionMapper();
let channelId: string;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"] });
  channelId = useIMChannelStore.getState().addChannel({
    platform: "slack",
    name: "Sales",
    appId: "A",
    appSecret: "",
    sessionTimeoutMinutes: 30,
  });
});
afterEach(() => {
  useIMChannelStore.getState().removeChannel(channelId);
  vi.useRealTimers();
});

function hear(text: string, message: Partial<NormalizedIMMessage> = {}) {
  const heard: NormalizedIMMessage = {
    senderId: "U1",
    senderName: "Anna",
    text,
    isMention: false,
    isDirect: true,
    chatId: "D1",
    platform: "slack",
    replyContext: { platform: "slack" },
    raw: {},
    ...message,
  };
  return mapper.resolve(heard, channelWithId(channelId) as IMChannel, "full");
}

const wait = (minutes: number) => vi.setSystemTime(Date.now() + minutes * 60_000);
const titleOf = (conversationId: string) =>
  useChatStore.getState().conversationIndex.get(conversationId)?.title;

test("each sender has a conversation of his own in each group and each thread", () => {
  const inGroup = (senderId: string, threadId?: string, of?: string) =>
    hear("早", {
      senderId,
      isDirect: false,
      chatId: "C1",
      channelId: of,
      replyContext: { platform: "slack", threadId },
    }).session.conversationId;
  const [anna, ben, thread, bensThread, otherBot] = [
    inGroup("U1"),
    inGroup("U2"),
    inGroup("U1", "1.2"),
    inGroup("U2", "1.2"),
    inGroup("U1", undefined, "b"),
  ];
  expect(new Set([anna, ben, thread, bensThread, otherBot]).size).toBe(5);
  expect([inGroup("U1"), inGroup("U2", "1.2")]).toEqual([anna, bensThread]);
  const alone = (threadId?: string) => hear("早", { replyContext: { platform: "slack", threadId } });
  expect(alone().session.conversationId).toBe(alone("1.3").session.conversationId);
});

test("a chat that has rested too long begins anew and can go back within a day", () => {
  const first = hear("报价");
  wait(30);
  expect(hear("继续写报价单")).toMatchObject({ isNew: false, session: { messageCount: 2 } });
  wait(31);
  const second = hear("你好");
  expect(second).toMatchObject({ isNew: true, hasRecoverableSession: true });
  const back = hear("继续上次对话");
  expect(back).toMatchObject({
    isRecovered: true,
    session: { conversationId: first.session.conversationId },
  });

  hear("/reset");
  wait(25 * 60);
  mapper.cleanup();
  expect(hear("/continue")).toMatchObject({ isNew: true });
});

test("of more chats than the storage holds, those that nobody has used for longest are forgotten", () => {
  const { session } = hear("报价");
  const sessions = Array.from({ length: 6000 }, (_, age) => [
    `slack:${age}`,
    { ...session, lastActiveAt: Date.now() - age },
  ]);
  useIMChannelStore.setState({ sessions: Object.fromEntries(sessions) });
  mapper.cleanup();
  const kept = Object.keys(useIMChannelStore.getState().sessions);
  expect(kept).toEqual(sessions.slice(0, kept.length).map(([key]) => key));
  expect(kept.length).toBeLessThan(sessions.length);
});

test("nobody is led back to a conversation that was deleted", () => {
  const { conversationId } = hear("报价").session;
  useChatStore.setState(({ conversationIndex }) => ({
    conversationIndex: new Map([...conversationIndex].filter(([id]) => id !== conversationId)),
  }));
  expect(hear("/continue")).toMatchObject({ isNew: true });
  expect(hear("/continue")).toMatchObject({ isNew: false });
});

test.each([
  ["slack", "Anna", undefined, "Anna"],
  ["slack", "Anna", "询盘群", "Anna · 询盘群"],
  ["slack", "U0123ABCD", undefined, "你好"],
  ["wecom", "WANGXIAOMING", undefined, "WANGXIAOMING"],
  ["feishu", "ou_0123456789abcdef0123", undefined, "你好"],
])("on %s, the conversation of %s in %s is called %s", (platform, senderName, chatName, title) => {
  expect(titleOf(hear("你好", { platform, senderName, chatName }).session.conversationId)).toBe(title);
});
