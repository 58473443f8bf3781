import { isRecord } from "../../../shared/isRecord.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { getIMPlugin } from "../plugins/pluginRegistry.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";

const log = createLogger("InboundRouter");

const STALE_AFTER_MS = 5 * 60_000;
/** Formatted text, pictures and files. What people don't write themselves needs no answer. */
const UNREADABLE_FEISHU_TYPES = ["post", "image", "file", "audio", "media"];

type Parser = (payload: unknown) => NormalizedIMMessage | undefined;

const parsers: Record<string, Parser> = {
  feishu: parseFeishu,
  dingtalk: parseDingTalk,
  wecom: parseWeCom,
  slack: parseSlack,
  wechat: parseWeChatILink,
};

/** Nothing for what is no message to answer. A malformed payload never fails. */
export function parseInboundMessage(platform: string, payload: unknown): NormalizedIMMessage | undefined {
  if (Object.hasOwn(parsers, platform)) return parsers[platform]?.(payload);
  const plugin = getIMPlugin(platform);
  if (plugin) return plugin.parseInbound(payload);
  log.warn(`Unknown platform: ${platform}`);
  return undefined;
}

function parseFeishu(payload: unknown): NormalizedIMMessage | undefined {
  const { header, event } = recordOf(payload);
  const { event_type: type, create_time: time } = recordOf(header);
  if (type !== undefined && type !== "im.message.receive_v1") {
    log.info(`Feishu: ignoring event type "${type}"`);
    return undefined;
  }
  const age = Date.now() - Number(time);
  if (time !== undefined && age > STALE_AFTER_MS) {
    log.info(`Feishu: stale event skipped (age=${Math.round(age / 1000)}s)`);
    return undefined;
  }
  const { message, sender } = recordOf(event);
  if (!isRecord(message) || !isRecord(sender)) return undefined;
  const text = feishuTextOf(textOf(message.content));
  const isMention = hasItems(message.mentions) || /@_user_\d|@[Tt]avo|@小维/.test(text);
  const isDirect = message.chat_type === "p2p";
  const isUnreadable =
    UNREADABLE_FEISHU_TYPES.includes(textOf(message.message_type)) && (isDirect || isMention);
  if (!text && !isUnreadable) return undefined;
  const { open_id, user_id } = recordOf(sender.sender_id);
  const senderId = textOf(open_id) || textOf(user_id) || textOf(sender.sender_id);
  const chatId = textOf(message.chat_id);
  return {
    senderId,
    senderName: textOf(sender.sender_name) || senderId,
    text: text.replace(/@_user_\d+/g, "").trim(),
    ...(isUnreadable && { isUnreadable }),
    isMention,
    isDirect,
    chatId,
    chatName: textOf(message.chat_name),
    platform: "feishu",
    replyContext: { platform: "feishu", chatId, messageId: textOf(message.message_id) },
    raw: payload,
  };
}

/** Only plain texts have a `text`; what is no JSON at all is taken as it stands. */
function feishuTextOf(content: string): string {
  try {
    return textOf(recordOf(JSON.parse(content)).text);
  } catch {
    return content;
  }
}

function parseDingTalk(payload: unknown): NormalizedIMMessage | undefined {
  const body = recordOf(payload);
  const text = textOf(recordOf(body.text).content) || textOf(body.content);
  if (!text) return undefined;
  const senderId = textOf(body.senderStaffId) || textOf(body.senderId);
  const isDirect = textOf(body.conversationType) === "1";
  const chatId = textOf(body.conversationId);
  return {
    senderId,
    senderName: textOf(body.senderNick),
    text: text.trim(),
    isMention: body.isAtAll === true || hasItems(body.atUsers),
    isDirect,
    chatId,
    platform: "dingtalk",
    replyContext: {
      platform: "dingtalk",
      chatId: chatId || undefined,
      messageId: textOf(body.msgId) || undefined,
      sessionWebhook: textOf(body.sessionWebhook) || undefined,
      extra: { senderId, isDirect },
    },
    raw: payload,
  };
}

/** Its members come with a capital letter or without. */
function parseWeCom(payload: unknown): NormalizedIMMessage | undefined {
  const body = recordOf(payload);
  const text = textOf(body.Content) || textOf(body.content);
  if ((textOf(body.MsgType) || textOf(body.msgtype)) !== "text" || !text) return undefined;
  const from = recordOf(body.From);
  const senderId = textOf(from.UserId) || textOf(body.userId);
  const chatId = textOf(body.ChatId) || textOf(body.chatid);
  const isDirect = !chatId || chatId === senderId;
  return {
    senderId,
    senderName: textOf(from.Name) || textOf(body.userName) || senderId,
    text: text.replace(/@[Tt]avo\s*/g, "").trim(),
    isMention: /@[Tt]avo/.test(text),
    isDirect,
    chatId: chatId || senderId,
    platform: "wecom",
    replyContext: {
      platform: "wecom",
      chatId: chatId || undefined,
      messageId: textOf(body.MsgId) || textOf(body.msgid) || undefined,
      extra: { senderId, isDirect },
    },
    raw: payload,
  };
}

function parseSlack(payload: unknown): NormalizedIMMessage | undefined {
  const { event, event_id } = recordOf(payload);
  const { type, subtype, bot_id, text: sent, user, channel, channel_type, thread_ts } = recordOf(event);
  // An app's own messages carry its bot's id: it would answer itself for ever.
  if (type !== "message" || subtype !== undefined || bot_id) return undefined;
  const text = textOf(sent);
  if (!text) return undefined;
  const senderId = textOf(user);
  const chatId = textOf(channel);
  return {
    senderId,
    senderName: senderId,
    text: text.replace(/<@\w+>\s*/g, "").trim(),
    isMention: /<@\w+>/.test(text),
    isDirect: channel_type === "im",
    chatId,
    platform: "slack",
    replyContext: {
      platform: "slack",
      chatId,
      messageId: textOf(event_id) || undefined,
      threadId: textOf(thread_ts) || undefined,
    },
    raw: payload,
  };
}

/** One message of the WeChat bot's update list. */
function parseWeChatILink(payload: unknown): NormalizedIMMessage | undefined {
  const { from_user_id, message_id, context_token, item_list } = recordOf(payload);
  const senderId = textOf(from_user_id);
  const contextToken = textOf(context_token);
  if (!senderId || !contextToken || !Array.isArray(item_list)) return undefined;
  const text = item_list.map(weChatLineOf).filter(Boolean).join("\n").trim();
  if (!text) return undefined;
  return {
    senderId,
    senderName: senderId.split("@", 1)[0] ?? "",
    text,
    isMention: false,
    isDirect: true,
    chatId: senderId,
    platform: "wechat",
    replyContext: {
      platform: "wechat",
      chatId: senderId,
      messageId: textOf(message_id) || undefined,
      extra: { contextToken },
    },
    raw: payload,
  };
}

function weChatLineOf(item: unknown): string {
  const { type, text_item, voice_item, file_item } = recordOf(item);
  const transcription = textOf(recordOf(voice_item).text);
  switch (type) {
    case 1:
      return textOf(recordOf(text_item).text);
    case 2:
      return "[图片]";
    case 3:
      return transcription ? `[语音] ${transcription}` : "[语音消息]";
    case 4:
      return `[文件: ${textOf(recordOf(file_item).file_name) || "未知文件"}]`;
    case 5:
      return "[视频]";
    default:
      return "";
  }
}

/** Ids come as numbers too. */
function textOf(value: unknown): string {
  return typeof value === "string" || typeof value === "number" ? String(value) : "";
}

function hasItems(value: unknown): boolean {
  return Array.isArray(value) && value.length > 0;
}
