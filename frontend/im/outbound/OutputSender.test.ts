import { afterAll, beforeAll, expect, test } from "vitest";
import { registerIMPlugin } from "../plugins/pluginRegistry.ts";
import { useIMChannelStore } from "../store/channelStore.ts";
import { BaseAdapter } from "./BaseAdapter.ts";
import { pushToChannel } from "./channelPush.ts";
import type { DirectReplyContext, TavoMessage } from "./IMAdapter.ts";
import { OutputSender } from "./OutputSender.ts";

const sender = new OutputSender();
const reached: string[] = [];
let channelId: string;

/** Refuses whoever is called "closed", and never hears from "slow". */
class FaxAdapter extends BaseAdapter {
  readonly config = {
    platform: "fax",
    displayName: "Fax",
    maxLength: 100,
    chunkMode: "length" as const,
    supportsMarkdown: false,
    supportsCard: false,
  };

  formatOutbound(message: TavoMessage): object {
    return message;
  }

  override async replyToChat(token: string, { chatId, receiveIdType }: DirectReplyContext) {
    if (chatId === "closed") throw new Error("[fax] Line closed");
    if (chatId === "slow")
      await this.sendInOrder([chatId], () => Promise.reject(new Error("Request timed out")));
    reached.push(`${token} ${receiveIdType} ${chatId}`);
    return {};
  }
}

beforeAll(() => {
  registerIMPlugin({
    manifest: {
      platform: "fax",
      displayName: "Fax",
      shortLabel: "FX",
      capabilities: { markdown: false, card: false, messageUpdate: false, connectionType: "webhook" },
    },
    adapter: new FaxAdapter(),
    parseInbound: () => undefined,
    fetchToken: async (appId) => ({ token: `t-${appId}`, expiresAt: Number.MAX_SAFE_INTEGER }),
  });
  const { addChannel } = useIMChannelStore.getState();
  channelId = addChannel({ platform: "fax", name: "Fax", appId: "7", appSecret: "s" });
});
afterAll(() => useIMChannelStore.getState().removeChannel(channelId));

test.each([
  [
    { outputChatIds: "a,, b", outputUserIds: "u" },
    { success: true },
    ["chat_id a", "chat_id b", "open_id u"],
  ],
  [
    { outputChatIds: "a,closed" },
    { success: true, error: "1/2 sent. Error: [fax] Line closed" },
    ["chat_id a"],
  ],
  [{ outputChatId: "closed" }, { success: false, error: "0/1 sent. Error: [fax] Line closed" }, []],
  [{}, { success: true }, ["chat_id origin"]],
  [{ outputChannelId: "gone" }, { success: false, error: "IM channel not found: gone" }, []],
])("%j", async (output, result, targets) => {
  reached.length = 0;
  const config = { target: "im_channel", outputChannelId: channelId, extractMode: "last_message" } as const;
  const replyContext = { platform: "fax", chatId: "origin" };
  expect(await sender.send({ ...config, ...output }, { content: "日报" }, replyContext)).toEqual(result);
  expect(reached).toEqual(targets.map((target) => `t-7 ${target}`));
});

test("the agent is not led to send again what has most likely arrived", async () => {
  const target = { channel: "Fax", targetType: "chat", targetId: "slow" } as const;
  const { message } = await pushToChannel({
    action: "send",
    ...target,
    message: "日报",
  });
  expect(message).toMatch(/^平台没有及时确认.*不要直接重发/);
});

test("a template takes values as they are, and what they name after them", () => {
  const context = {
    triggerName: "$& 日报",
    aiResponse: "完成于 $TIMESTAMP，$TRIGGER_NAME",
    timestamp: "9:00",
  };
  expect(sender.replaceVariables("$TRIGGER_NAME: $AI_RESPONSE$EVENT_DATA", context)).toBe(
    "$& 日报: 完成于 9:00，$TRIGGER_NAME",
  );
});
