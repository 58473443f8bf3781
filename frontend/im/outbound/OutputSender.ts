import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { textOf } from "../../conversations/messages/loadedMessages.ts";
import { failureText } from "../../shell/toasts/showFailure.ts";
import type { IMReplyContext } from "../inbound/NormalizedIMMessage.ts";
import { channelWithId } from "../store/channelStore.ts";
import type { IMChannel } from "../store/IMChannel.ts";
import { UnconfirmedError } from "./BaseAdapter.ts";
import type { DirectReplyContext, IMAdapter, TavoMessage } from "./IMAdapter.ts";
import { messageFooter } from "./messageFooter.ts";
import { getAdapter } from "./platforms.ts";
import { tokenManager, withToken } from "./TokenManager.ts";

type ExtractMode = "last_message" | "full_reply" | "custom_template";

/** Where to send a message that is not a reply in a chat, and which part of the conversation it contains. */
export interface OutputConfig {
  target: "webhook" | "im_channel";
  platform?: string;
  webhookUrl?: string;
  customHeaders?: Record<string, string>;
  outputChannelId?: string;
  outputChatId?: string;
  /** Several ids, separated by commas. */
  outputChatIds?: string;
  outputUserIds?: string;
  extractMode: ExtractMode;
  customTemplate?: string;
}

export interface OutputTemplateContext {
  triggerName?: string;
  eventSummary?: string;
  aiResponse?: string;
  runTime?: string;
  timestamp?: string;
  eventData?: string;
}

export interface OutputSendResult {
  success: boolean;
  /** Also set if the message has reached only some of its recipients. */
  error?: string;
  /** The platform has not confirmed the message in time, but it has most likely arrived. */
  isUnconfirmed?: boolean;
}

type Target = Pick<DirectReplyContext, "chatId" | "receiveIdType">;

const placeholders: [name: string, member: keyof OutputTemplateContext][] = [
  ["$TRIGGER_NAME", "triggerName"],
  ["$EVENT_SUMMARY", "eventSummary"],
  ["$AI_RESPONSE", "aiResponse"],
  ["$RUN_TIME", "runTime"],
  ["$TIMESTAMP", "timestamp"],
  ["$EVENT_DATA", "eventData"],
];

/**
 * Sends results to a webhook or through a channel. No method throws: the returned `OutputSendResult` says whether it
 * worked.
 */
export class OutputSender {
  extractAIResponse(conversationId: string, mode: ExtractMode): string {
    const { messages = [] } = useChatStore.getState().conversations[conversationId] ?? {};
    if (mode !== "full_reply") {
      const newest = messages.findLast(({ role }) => role === "assistant");
      return (newest && textOf(newest)) || "(无结果)";
    }
    return messages
      .filter(({ role }) => role !== "system")
      .map((message) => `**${message.role === "user" ? "事件" : "TavoAgent"}**: ${textOf(message)}`)
      .join("\n\n");
  }

  /** Also sets `context.aiResponse`, which the custom template may contain. */
  buildMessage(
    conversationId: string,
    { extractMode, customTemplate }: Pick<OutputConfig, "extractMode" | "customTemplate">,
    context: OutputTemplateContext,
  ): TavoMessage {
    context.aiResponse = this.extractAIResponse(conversationId, extractMode);
    const content =
      extractMode === "custom_template" && customTemplate
        ? this.replaceVariables(customTemplate, context)
        : context.aiResponse;
    const footer = `Tavo AI · ${context.timestamp ?? ""}`;
    return { content, title: context.triggerName, color: "info", footer };
  }

  /** Fills in the placeholders one after another. A value may thus contain placeholders that come later in the list. */
  replaceVariables(template: string, context: OutputTemplateContext): string {
    return placeholders.reduce(
      (text, [name, member]) => text.replaceAll(name, () => context[member] ?? ""),
      template,
    );
  }

  testSend(
    platform: string,
    webhookUrl: string,
    customHeaders?: Record<string, string>,
  ): Promise<OutputSendResult> {
    const content = "Tavo AI 连接测试成功";
    const message: TavoMessage = { content, title: "测试消息", color: "success", footer: messageFooter() };
    return sendToWebhook(platform, webhookUrl, message, customHeaders);
  }

  /** `receiveIdType` says whether `output.outputChatId` is the id of a chat or of a user. */
  async send(
    output: OutputConfig,
    message: TavoMessage,
    replyContext?: IMReplyContext,
    receiveIdType: DirectReplyContext["receiveIdType"] = "chat_id",
  ): Promise<OutputSendResult> {
    if (output.target === "webhook") {
      const { platform, webhookUrl, customHeaders } = output;
      if (!platform || !webhookUrl) return failed("Missing platform or webhookUrl");
      return sendToWebhook(platform, webhookUrl, message, customHeaders);
    }
    if (!output.outputChannelId) return failed("No output channel ID configured");
    const channel = channelWithId(output.outputChannelId);
    if (!channel) return failed(`IM channel not found: ${output.outputChannelId}`);
    const { platform } = channel;
    const adapter = getAdapter(platform);
    if (!adapter) return failed(`Unknown platform: ${platform}`);

    const targets = targetsOf(output, receiveIdType);
    if (targets.length === 0 && platform === "dingtalk" && replyContext?.sessionWebhook) {
      return sendToWebhook(platform, replyContext.sessionWebhook, message);
    }
    if (targets.length === 0 && replyContext?.chatId) {
      targets.push({ chatId: replyContext.chatId, receiveIdType: "chat_id" });
    }
    if (targets.length === 0) return failed("No target chat/user ID available");
    const contextToken = replyContext?.extra?.contextToken;
    return sendThroughApi(adapter, channel, message, targets, {
      contextToken: typeof contextToken === "string" ? contextToken : undefined,
      agentId: channel.agentId,
      robotCode: channel.robotCode?.trim() || channel.appId,
    });
  }
}

export const outputSender = new OutputSender();

async function sendThroughApi(
  adapter: IMAdapter,
  channel: IMChannel,
  message: TavoMessage,
  targets: Target[],
  context: Partial<DirectReplyContext>,
): Promise<OutputSendResult> {
  const { platform, appId, appSecret } = channel;
  if (!adapter.replyToChat) return failed(`Platform ${platform} does not support API-based message sending`);
  try {
    await tokenManager.getToken(platform, appId, appSecret);
  } catch (error) {
    return failed(failureText(error));
  }
  const outcomes = await Promise.allSettled(
    targets.map((target) =>
      withToken(channel, (token) => adapter.replyToChat?.(token, { ...context, ...target }, message)),
    ),
  );
  const failure = outcomes.find((outcome) => outcome.status === "rejected");
  if (!failure) return { success: true };
  if (failure.reason instanceof UnconfirmedError) return unconfirmed(failure.reason);
  const text = failureText(failure.reason);
  const sent = outcomes.filter(({ status }) => status === "fulfilled").length;
  return { success: sent > 0, error: `${sent}/${targets.length} sent. Error: ${text}` };
}

function targetsOf(
  { outputChatIds, outputUserIds, outputChatId }: OutputConfig,
  receiveIdType: DirectReplyContext["receiveIdType"],
): Target[] {
  const named = [
    ...listed(outputChatIds).map((chatId): Target => ({ chatId, receiveIdType: "chat_id" })),
    ...listed(outputUserIds).map((chatId): Target => ({ chatId, receiveIdType: "open_id" })),
  ];
  return named.length === 0 && outputChatId ? [{ chatId: outputChatId, receiveIdType }] : named;
}

function listed(ids = ""): string[] {
  return ids
    .split(",")
    .map((id) => id.trim())
    .filter(Boolean);
}

async function sendToWebhook(
  platform: string,
  url: string,
  message: TavoMessage,
  headers?: Record<string, string>,
): Promise<OutputSendResult> {
  const adapter = getAdapter(platform);
  if (!adapter) return failed(`Unknown platform: ${platform}`);
  try {
    await adapter.sendMessage(url, message, headers);
    return { success: true };
  } catch (error) {
    return error instanceof UnconfirmedError ? unconfirmed(error) : failed(failureText(error));
  }
}

function unconfirmed({ message }: UnconfirmedError): OutputSendResult {
  return { ...failed(message), isUnconfirmed: true };
}

function failed(error: string): OutputSendResult {
  return { success: false, error };
}
