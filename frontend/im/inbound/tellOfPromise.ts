import type { ChatToolCall } from "../../../shared/conversation.ts";
import { openConversation } from "../../chat/openConversation.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { llmCall } from "../../settings/modelAdapter/llmCall.ts";
import { sendNotification } from "../../shell/desktopBridge/notifications.ts";
import { format, getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useNoticeBadgeStore } from "../../shell/notices/noticeBadgeStore.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { pushToChannel } from "../outbound/channelPush.ts";
import { PROMISE_SYSTEM } from "./promisePrompt.ts";

const log = createLogger("IMChannel");

const LIMIT_MS = 60_000;
const LONGEST_TEXT = 600;
const LONGEST_INPUT = 200;

interface Exchange {
  conversationId: string;
  /** Who has written, and where. */
  name: string;
  channel: string;
  words: string;
  answerId: string;
  answer: string;
  calls: readonly ChatToolCall[];
}

/** Models say "I have passed this on" and have told nobody. In doubt it is so. */
export async function isEmptyPromise({ words, answer, calls }: Exchange): Promise<boolean> {
  const done = calls.flatMap(({ isError, name, input }) =>
    isError ? [] : `${name} ${JSON.stringify(input).slice(0, LONGEST_INPUT)}`,
  );
  const work = done.join("\n") || "没有";
  const content = `【对方的消息】\n${words}\n\n【做成的事】\n${work}\n\n【助手的答复】\n${answer}`;
  try {
    const { text } = await llmCall({
      system: PROMISE_SYSTEM,
      messages: [{ role: "user", content }],
      signal: AbortSignal.timeout(LIMIT_MS),
    });
    return !/^\P{L}*否/u.test(text);
  } catch (error) {
    log.warn("An answer was not checked for promises", error);
    return true;
  }
}

/** In the user's window and on his phone, and whoever reads the chat later. Never fails. */
export async function tellOfPromise(exchange: Exchange) {
  const { conversationId, name, channel, words, answerId, answer } = exchange;
  const texts = getTexts(imChannelTexts);
  useChatStore.getState().setCorrection(conversationId, answerId, texts.mayBeOpen);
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
