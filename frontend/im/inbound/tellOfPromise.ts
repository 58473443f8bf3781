import { openConversation } from "../../chat/openConversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { sendNotification } from "../../shell/desktopBridge/notifications.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useNoticeBadgeStore } from "../../shell/notices/noticeBadgeStore.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { pushToChannel } from "../outbound/channelPush.ts";

const log = createLogger("IMChannel");

const LONGEST_TEXT = 600;

interface Exchange {
  conversationId: string;
  /** Who has written, and where. */
  name: string;
  channel: string;
  words: string;
  answer: string;
}

/** The user hears of it in his window and on his phone. Never fails. */
export async function tellOfPromise({ conversationId, name, channel, words, answer }: Exchange) {
  const texts = getTexts(imChannelTexts);
  const title = format(texts.isWaiting, { name, channel });
  const content = format(texts.whatWasSaid, { words: shortened(words), answer: shortened(answer) });
  const actions = [{ label: texts.showChat, onClick: () => openConversation(conversationId) }];
  useToastStore.getState().addToast({ type: "warning", title, message: content, actions });
  sendNotification(title, content, { onlyWhenMinimized: true, conversationId }).catch(() => {});
  if (useChatStore.getState().activeConversationId !== conversationId)
    useNoticeBadgeStore.getState().increment(conversationId);
  const { success, message } = await pushToChannel({ action: "send", title, message: content });
  if (!success) log.info("The user hears of a promise in the window alone:", message);
}

function shortened(text: string): string {
  return text.length > LONGEST_TEXT ? `${text.slice(0, LONGEST_TEXT).toWellFormed()}…` : text;
}
