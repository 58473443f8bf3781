import { timeFormat } from "../../../shared/timeFormat.ts";
import { describeOperation } from "../../chat/approval/describeOperation.ts";
import {
  confirmAsked,
  isOpen,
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
import { meansYes } from "./meansYes.ts";
import type { NormalizedIMMessage } from "./NormalizedIMMessage.ts";
import { owedAnswers } from "./owedAnswers.ts";
import { splitQuoted } from "./withQuoted.ts";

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
  const isYes = ({ senderId, text }: NormalizedIMMessage) =>
    senderId === message.senderId && meansYes(splitQuoted(text).words);
  return confirmAsked.on(async (question) => {
    const { confirmId } = question;
    if (question.conversationId !== conversationId) return;
    const { title, content } = inWords(question, workspacePath);
    let sentBefore: string | undefined;
    let hasArrived = false;
    let isAskedAgain = false;
    const ask = async (heading: string) => {
      sentBefore = sentMeanwhile();
      hasArrived = (await sendFinal(handle, { title: heading, content })).success;
    };
    /** His "ok" may answer what a customer has had him asked since, or something older. */
    const isMeant = ({ text }: NormalizedIMMessage) => {
      const { quoted } = splitQuoted(text);
      if (quoted === undefined) return sentMeanwhile() === sentBefore;
      return isAskedAgain || inLetters(quoted) === inLetters(title + content);
    };
    await Promise.all([ask(title), delay(READABLE_AFTER_MS)]);
    await lanes.listen(key, (said) => {
      const isAllowed = said.every(isYes);
      if (isAllowed && isOpen(confirmId) && !(hasArrived && said.every(isMeant))) {
        isAskedAgain = true;
        void ask(getTexts(imChannelTexts).isYesToThis);
        return "unclear";
      }
      // Whatever else he says is no refusal: the agent reads it in the next turn. A task is made without its mails, too.
      const otherwise = question.subject?.kind === "task-mail" ? false : undefined;
      const hasDecided = resolveConfirm(confirmId, isAllowed || otherwise);
      if (!hasDecided || !isAllowed) return "more";
      for (const part of said) owedAnswers.settle(part);
      return "answer";
    });
  });
}

/** Platforms draw its bullets and breaks in their own way. */
function inLetters(text: string): string {
  return text.replace(/[^\p{L}\p{N}]+/gu, "");
}

function inWords(question: PendingToolConfirmation, workspacePath: string | null) {
  const texts = getTexts(imChannelTexts);
  const operation = describeOperation(question, workspacePath ?? undefined);
  const { title, summary, details, letter, riskNote, raw } = operation;
  const whole = question.subject?.kind === "command" ? raw : letter;
  const time = timeFormat(getLocale(), { timeStyle: "short" }).format(Date.parse(question.expiresAt ?? ""));
  const ending = format(texts.answerToAllow, { time });
  const parts = [[summary, ...details].join("\n"), whole, riskNote, ending];
  return { title: format(texts.mayI, { title }), content: parts.filter(Boolean).join("\n\n") };
}
