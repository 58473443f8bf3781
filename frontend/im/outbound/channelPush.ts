import type { ChannelPushRequest, ChannelPushResult } from "../../../shared/runEvents.ts";
import { format } from "../../shell/i18n/language.ts";
import type { ChannelPushTexts } from "../../shell/i18n/texts/channelPush.ts";
import { personOf } from "../inbound/SessionMapper.ts";
import { hydrateChannelSecrets, useIMChannelStore } from "../store/channelStore.ts";
import type { IMChannel, IMSession } from "../store/IMChannel.ts";
import {
  type ChannelDelivery,
  ChannelMessagePushService,
  type PushTarget,
} from "./ChannelMessagePushService.ts";
import { messageFooter } from "./messageFooter.ts";
import { outputSender } from "./OutputSender.ts";

/** Of longer notes about sent messages the beginning is dropped. */
const LONGEST_NOTE = 2000;

class OutputSenderChannelDelivery implements ChannelDelivery {
  async send(
    { id, name, platform }: IMChannel,
    content: string,
    title: string | undefined,
    target: PushTarget,
    texts: ChannelPushTexts,
  ): Promise<ChannelPushResult> {
    const { session } = target;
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
    if (success || isUnconfirmed) noteSent(id, target.id, title ? `${title}\n${content}` : content);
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
 * Notes the text for the conversations of that chat: when somebody there answers "yes", the agent must know to what. In a
 * group there is a conversation for each member.
 */
function noteSent(channelId: string, targetId: string, text: string): void {
  const { sessions, upsertSession } = useIMChannelStore.getState();
  const reached = Object.values(sessions).filter(
    ({ chatId, userId, isDirect, ...session }) =>
      session.channelId === channelId && (chatId === targetId || (isDirect && userId === targetId)),
  );
  for (const session of reached) {
    const sent = [session.sentMeanwhile, text].filter(Boolean).join("\n");
    upsertSession(session.key, { ...session, sentMeanwhile: sent.slice(-LONGEST_NOTE).toWellFormed() });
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

/** With a readable name: some platforms give only ids, by which the agent could not find "Anna". */
function named(session: IMSession): IMSession {
  return { ...session, userName: personOf(session) };
}

/** What the agent and scheduled tasks send through the user's channels. Never fails. */
export async function pushToChannel(request: ChannelPushRequest): Promise<ChannelPushResult> {
  await hydrateChannelSecrets();
  return channelMessagePushService.execute(request);
}
