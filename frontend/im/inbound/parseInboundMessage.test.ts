import { expect, test } from "vitest";
import { parseInboundMessage } from "./parseInboundMessage.ts";

const feishu = (text: string, header: object = {}, type = "group") => ({
  header: { event_type: "im.message.receive_v1", ...header },
  event: {
    message: { message_id: "om_1", chat_id: "oc_1", chat_type: type, content: JSON.stringify({ text }) },
    sender: { sender_id: { open_id: "ou_1" } },
  },
});
const feishuPicture = (chat: object) => ({
  event: { message: { message_type: "image", content: '{"image_key":"img_1"}', ...chat }, sender: {} },
});
const slack = (event: object) => ({
  event: { type: "message", user: "U1", channel: "C1", text: "<@U012AB> hi", ...event },
});
const wechat = (...item_list: object[]) => ({
  from_user_id: "anna@im.wechat",
  context_token: "t",
  message_id: 7,
  item_list,
});

test.each([
  [
    "feishu",
    feishu("@_user_1 请查订单"),
    { text: "请查订单", isMention: true, isDirect: false, senderName: "ou_1" },
  ],
  [
    "feishu",
    feishu("你好", { create_time: Date.now() - 60_000 }, "p2p"),
    { text: "你好", isMention: false, isDirect: true },
  ],
  ["feishu", feishu("晚了", { create_time: String(Date.now() - 6 * 60_000) }), undefined],
  ["feishu", feishu("别的", { event_type: "im.message.recalled_v1" }), undefined],
  ["feishu", { event: { message: { content: '{"image_key":"img_1"}' }, sender: {} } }, undefined],
  ["feishu", feishuPicture({ chat_type: "p2p" }), { text: "", isUnreadable: true }],
  ["feishu", feishuPicture({ chat_type: "group" }), undefined],
  ["feishu", { event: { message: { content: "no JSON" }, sender: {} } }, { text: "no JSON" }],
  [
    "dingtalk",
    {
      text: { content: " 在吗 " },
      senderId: "s1",
      conversationType: "1",
      conversationId: "c1",
      sessionWebhook: "https://w",
    },
    {
      text: "在吗",
      isDirect: true,
      replyContext: { sessionWebhook: "https://w", extra: { senderId: "s1", isDirect: true } },
    },
  ],
  ["dingtalk", { msgtype: "picture", content: { downloadCode: "d" } }, { text: "", isUnreadable: true }],
  [
    "wecom",
    { msgtype: "text", content: "@Tavo  报价单", userId: "li" },
    { text: "报价单", isMention: true, isDirect: true, chatId: "li" },
  ],
  ["wecom", { MsgType: "image", Content: "x" }, undefined],
  ["slack", slack({ thread_ts: "1.2" }), { text: "hi", isMention: true, replyContext: { threadId: "1.2" } }],
  ["slack", slack({ subtype: "message_changed" }), undefined],
  ["slack", slack({ bot_id: "B1" }), undefined],
  ["slack", slack({ subtype: "file_share", text: "", channel_type: "im" }), { isUnreadable: true }],
  ["slack", slack({ subtype: "file_share", text: "Our stand" }), undefined],
  [
    "wechat",
    wechat(
      { type: 1, text_item: { text: "看图" } },
      { type: 2 },
      { type: 9 },
      { type: 3, voice_item: { text: "好的" } },
    ),
    { text: "看图\n[图片]\n[语音] 好的", senderName: "anna", isDirect: true },
  ],
  ["wechat", wechat({ type: 9 }), undefined],
  ["custom", { text: "hi" }, undefined],
  ["constructor", { text: "hi" }, undefined],
  ...["feishu", "dingtalk", "wecom", "slack", "wechat"].map(
    (platform) => [platform, { event: 1, text: null }, undefined] as const,
  ),
] as const)("%s: %j", (platform, payload, message) => {
  const parsed = parseInboundMessage(platform, payload);
  if (message) expect(parsed).toMatchObject(message);
  else expect(parsed).toBeUndefined();
});
