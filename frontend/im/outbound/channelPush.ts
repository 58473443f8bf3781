import type { ChannelPushRequest, ChannelPushResult } from "../../../shared/runEvents.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { format } from "../../shell/i18n/language.ts";
import type { ChannelPushTexts } from "../../shell/i18n/texts/channelPush.ts";
import { nameIn } from "../inbound/parseInboundMessage.ts";
import { personOf } from "../inbound/SessionMapper.ts";
import { hydrateChannelSecrets, useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel, IMSession } from "../store/IMChannel.ts";
import { noteSent } from "../store/sentMeanwhile.ts";
import {
  type ChannelDelivery,
  ChannelMessagePushService,
  type PushTarget,
  type SendRequest,
} from "./ChannelMessagePushService.ts";
import { messageFooter } from "./messageFooter.ts";
import { outputSender } from "./OutputSender.ts";

class OutputSenderChannelDelivery implements ChannelDelivery {
  async send(
    { id, name, platform }: IMChannel,
    content: string,
    request: SendRequest,
    target: PushTarget,
    texts: ChannelPushTexts,
  ): Promise<ChannelPushResult> {
    const { session } = target;
    const title = request.title?.trim() || undefined;
    const { success, error, isUnconfirmed } = await outputSender.send(
      { target: "im_channel", outputChannelId: id, outputChatId: target.id, extractMode: "last_message" },
      { content, title, color: "info", footer: messageFooter() },
      session && {
        platform,
        chatId: session.chatId,
        sessionWebhook: session.sessionWebhook,
        extra: session.contextToken ? { contextToken: session.contextToken } : undefined,
      },
      target.type === "user" ? "open_id" : "chat_id",
    );
    if (success || isUnconfirmed)
      noteInChat(id, target.id, title ? `${title}\n${content}` : content, request);
    if (success) {
      const kind = target.type === "user" ? "用户" : "会话";
      return { success, message: `✅ 已通过「${name}」发送到${kind} ${target.id}` };
    }
    if (isUnconfirmed) return { success, message: texts.unconfirmed, isUnconfirmed };
    const needsWord = platform === "wechat" && /context_token|ret=-2/.test(error ?? "");
    return {
      success,
      message: needsWord
        ? texts.weChatNeedsWord
        : format(texts.sendFailed, { reason: error || texts.unknownError }),
    };
  }
}

/**
 * Notes the sent text in the conversations of everybody who has got it (in a group, each member has one), so that the
 * agent knows what they answer to. The conversation that has sent the text knows it anyway.
 */
function noteInChat(
  channelId: string,
  targetId: string,
  text: string,
  { originConversationId = "", mayReach, isTaskResult }: SendRequest,
): void {
  const title = useChatStore.getState().conversationIndex.get(originConversationId)?.title;
  const isFromStranger = mayReach === "user" && !isTaskResult;
  const message = { text, at: Date.now(), from: title && nameIn(title), isFromStranger };
  for (const session of Object.values(useIMChannelStore.getState().sessions)) {
    const { key, chatId, userId, isDirect, conversationId } = session;
    const isReached = chatId === targetId || (isDirect && userId === targetId);
    if (session.channelId === channelId && isReached && conversationId !== originConversationId)
      noteSent(key, message);
  }
}

const channelMessagePushService = new ChannelMessagePushService(
  {
    snapshot() {
      const { channels, sessions } = useIMChannelStore.getState();
      return { channels: Object.values(channels), sessions: Object.values(sessions).map(named) };
    },
  },
  new OutputSenderChannelDelivery(),
);

/** Gives the session a readable name. Some platforms give only ids, by which the agent could not find "Anna". */
function named(session: IMSession): IMSession {
  return { ...session, userName: personOf(session) };
}

/**
 * Lists the user's channels, finds one, or sends a message through it, for the agent and for scheduled tasks. Never
 * fails.
 */
export async function pushToChannel(request: ChannelPushRequest): Promise<ChannelPushResult> {
  await hydrateChannelSecrets();
  return channelMessagePushService.execute(request);
}
