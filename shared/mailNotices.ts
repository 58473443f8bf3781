import type { ChatToolCall, SentMailNotice } from "./conversation.ts";

/**
 * What became of the mails that an answer's tool calls have sent. A failed one is left out if all of its recipients got
 * a later mail.
 */
export function mailNotices(calls: readonly ChatToolCall[]): SentMailNotice[] {
  const notices = calls.flatMap(({ noticeCard }) => (isShown(noticeCard) ? noticeCard : []));
  return notices.filter(({ sentMail: { state, recipients } }, place) => {
    if (state !== "failed") return true;
    const reached = notices.slice(place + 1).flatMap(({ sentMail }) => reachedBy(sentMail));
    return !recipients.every((one) => reached.includes(one.toLowerCase()));
  });
}

/** Older chats may contain a card with the state "served", for which the page has no text. It isn't shown. */
function isShown(card: ChatToolCall["noticeCard"]): card is SentMailNotice {
  return card?.type === "sent-mail" && String(card.sentMail.state) !== "served";
}

function reachedBy({ state, recipients }: SentMailNotice["sentMail"]): string[] {
  return state === "failed" ? [] : recipients.map((one) => one.toLowerCase());
}
