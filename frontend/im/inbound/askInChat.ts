import { timeFormat } from "../../../shared/timeFormat.ts";
import { describeOperation } from "../../chat/approval/describeOperation.ts";
import {
  confirmAsked,
  type PendingToolConfirmation,
  resolveConfirm,
} from "../../run/confirmations/pendingConfirmations.ts";
import { delay } from "../../shell/boot/backendHealth.ts";
import type { Stop } from "../../shell/features/Feature.ts";
import { format, getLocale, getTexts } from "../../shell/i18n/language.ts";
import { imChannelTexts } from "../../shell/i18n/texts/imChannel.ts";
import { type ReplyHandle, sendFinal } from "../outbound/replyDelivery.ts";
import { useIMChannelStore } from "../store/channelStore.ts";
import type { IMSession } from "../store/IMChannel.ts";
import type { ChatLanes } from "./ChatLanes.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";
import { owedAnswers } from "./owedAnswers.ts";

/** Whoever says more may mean something else. */
const YES =
  /^(?:\[语音\] )?(?:(?:yes|ok|okay|sure|please|send|send it|do it|go ahead|confirm|ja|好|好的|发|发送|发吧|可以|行|确认|同意|是|是的|👍|👌)[\s.,!。，！]*)+$/iu;

/** What comes sooner was written before he could read the question. */
const READABLE_AFTER_MS = 2000;

interface UserTurn {
  message: NormalizedIMMessage;
  session: IMSession;
  workspacePath: string | null;
  handle: ReplyHandle;
  lanes: ChatLanes;
}

/** Puts the questions of the user's turn to him in his chat, too. Whoever answers first decides, he there or the window. */
export function askInChat({ message, session, workspacePath, handle, lanes }: UserTurn): Stop {
  const { key, conversationId } = session;
  const sentMeanwhile = () => useIMChannelStore.getState().sessions[key]?.sentMeanwhile;
  const isYes = ({ senderId, text }: NormalizedIMMessage) => senderId === message.senderId && YES.test(text);
  /** The agent reads it only in the next turn. */
  let hasSaidMore = false;
  return confirmAsked.on(async (question) => {
    const { confirmId } = question;
    if (question.conversationId !== conversationId) return;
    if (hasSaidMore) return void resolveConfirm(confirmId, false);
    const sentBefore = sentMeanwhile();
    const content = inWords(question, workspacePath);
    const [{ success }] = await Promise.all([sendFinal(handle, { content }), delay(READABLE_AFTER_MS)]);
    await lanes.listen(key, (said) => {
      // His "ok" may answer what a customer has had him asked since.
      const isAllowed = success && sentMeanwhile() === sentBefore && said.every(isYes);
      const hasDecided = resolveConfirm(confirmId, isAllowed);
      hasSaidMore ||= hasDecided && !isAllowed;
      if (!hasDecided || !isAllowed) return false;
      for (const part of said) owedAnswers.settle(part);
      return true;
    });
  });
}

function inWords(question: PendingToolConfirmation, workspacePath: string | null): string {
  const { summary, details, letter, riskNote, raw } = describeOperation(question, workspacePath ?? undefined);
  const whole = question.subject?.kind === "command" ? raw : letter;
  const time = timeFormat(getLocale(), { timeStyle: "short" }).format(Date.parse(question.expiresAt ?? ""));
  const ending = format(getTexts(imChannelTexts).answerToAllow, { time });
  return [[summary, ...details].join("\n"), whole, riskNote, ending].filter(Boolean).join("\n\n");
}
