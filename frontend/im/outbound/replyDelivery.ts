import { getDesktopFetch } from "../../shell/api/proxyFetch.ts";
import { getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import type { IMReplyContext } from "../inbound/NormalizedIMMessage.ts";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel } from "../store/IMChannel.ts";
import type { DirectReplyContext, TavoMessage } from "./IMAdapter.ts";
import { platformHosts } from "./platformHosts.ts";
import { getAdapter } from "./platforms.ts";
import { withToken } from "./TokenManager.ts";

const log = createLogger("StreamingReply");

const ACKNOWLEDGEMENT: TavoMessage = { content: "收到，正在分析..." };
const PROCESSING_EMOJI = "OnIt";

/** What is needed to answer a chat message. */
export interface ReplyHandle {
  platform: string;
  replyContext: IMReplyContext;
  /** The channel through which the message came. */
  channelId: string;
}

export interface DeliveryResult {
  success: boolean;
  /** Why the message was not delivered, in words for the user. */
  error?: string;
}

/** Sends the "received" message, unless the platform's adapter does without it. Never fails. */
export async function sendThinking(handle: ReplyHandle): Promise<void> {
  if (getAdapter(handle.platform)?.config.skipThinkingAck) return;
  const { success, error } = await sendFinal(handle, ACKNOWLEDGEMENT);
  if (!success) log.warn("Thinking send failed (non-critical):", error);
}

/** Answers in the chat that a message came from. Never fails: the result says whether the answer was delivered. */
export async function sendFinal(handle: ReplyHandle, message: TavoMessage): Promise<DeliveryResult> {
  try {
    await deliver(handle, message);
    return { success: true };
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
}

/**
 * Like `sendFinal`, but throws an error with a text for the user. It is an `UnconfirmedError` if the message has most
 * likely arrived.
 */
export async function deliver(
  { platform, replyContext, channelId }: ReplyHandle,
  message: TavoMessage,
): Promise<void> {
  const texts = getTexts(imChannelTexts);
  const adapter = getAdapter(platform);
  if (!adapter) throw new Error(`Unknown platform: ${platform}`);
  if (replyContext.sessionWebhook) return adapter.sendMessage(replyContext.sessionWebhook, message);
  if (!adapter.replyToChat) throw new Error(texts.noReplyWay);
  const channel = channelWithCredentials(channelId);
  if (!channel) throw new Error(texts.noCredentials);
  const target = toDirectReplyContext(replyContext, channel);
  if (!target) throw new Error(texts.noReplyTarget);
  await withToken(channel, (token) => adapter.replyToChat?.(token, target, message));
}

export function toDirectReplyContext(
  { chatId, messageId, threadId, extra }: IMReplyContext,
  { agentId, robotCode, appId }: Pick<IMChannel, "agentId" | "robotCode" | "appId">,
): DirectReplyContext | undefined {
  const isDirect = extra?.isDirect === true;
  const senderId = typeof extra?.senderId === "string" ? extra.senderId : "";
  const target = (isDirect && senderId) || chatId;
  if (!target) return undefined;
  return {
    chatId: target,
    receiveIdType: isDirect ? "open_id" : "chat_id",
    messageId,
    threadTs: threadId,
    agentId,
    robotCode: robotCode?.trim() || appId,
  };
}

/**
 * Puts a reaction on a Feishu message, which shows that it is being worked on. Returns the function that removes it;
 * undefined if it could not be set. Never fails.
 */
export async function addProcessingReaction({
  platform,
  replyContext: { messageId },
  channelId,
}: ReplyHandle): Promise<(() => Promise<void>) | undefined> {
  const channel = channelWithCredentials(channelId);
  if (platform !== "feishu" || !messageId || !channel) return undefined;
  const url = `${platformHosts.feishu}/open-apis/im/v1/messages/${encodeURIComponent(messageId)}/reactions`;
  const ask = (method: string, address: string, body?: object) =>
    withToken(channel, async (token) =>
      (await getDesktopFetch())(address, {
        method,
        headers: { Authorization: `Bearer ${token}`, ...(body && { "Content-Type": "application/json" }) },
        body: body && JSON.stringify(body),
      }),
    );
  try {
    const response = await ask("POST", url, { reaction_type: { emoji_type: PROCESSING_EMOJI } });
    const { code, data } = await response.json();
    const id: unknown = data?.reaction_id;
    if (!response.ok || code !== 0 || typeof id !== "string") return undefined;
    return async () => {
      await ask("DELETE", `${url}/${encodeURIComponent(id)}`).catch(() => {});
    };
  } catch {
    return undefined;
  }
}

function channelWithCredentials(channelId: string): IMChannel | undefined {
  return useIMChannelStore
    .getState()
    .getActiveChannels()
    .find(({ id, appId, appSecret }) => id === channelId && appId && appSecret);
}
