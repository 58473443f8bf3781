import type { ChatToolCall, SentMailNotice } from "./conversation.ts";

/**
 * What has become of the mails of some calls, and which chat messages have not left, without the tries that later
 * ones have followed.
 */
export function mailNotices(calls: readonly ChatToolCall[]): SentMailNotice[] {
  return calls.flatMap((call, place) => {
    const { noticeCard: notice } = call;
    // Older versions noted "served" where a recipient had had another mail.
    if (notice?.type !== "sent-mail" || String(notice.sentMail.state) === "served") return [];
    const next = calls.slice(place + 1);
    // A further try at a mail that may have left tells the same again.
    if (next.some(({ noticeCard }) => noticeCard?.id === notice.id)) return [];
    const tries = next.filter((one) => isForSame(call, one));
    const later = new Set(tries.flatMap((one) => marksOf(one, call.name)));
    return notice.sentMail.state === "failed" && marksOf(call, call.name).every((mark) => later.has(mark))
      ? []
      : notice;
  });
}

/** Several may get the same chat message. At the first try the agent often names somebody by his name alone. */
function isForSame({ input: { target_id: target = "" } }: ChatToolCall, { input, noticeCard }: ChatToolCall) {
  const recipients = noticeCard?.type === "sent-mail" ? noticeCard.sentMail.recipients : [];
  return [input.target_id, ...recipients].join("\n").includes(String(target));
}

/** A mail is tried again to the same people, a chat message with the same text. */
function marksOf({ name, input, noticeCard: notice, isError }: ChatToolCall, tool: string): unknown[] {
  const { recipients = [], isChatMessage } = notice?.type === "sent-mail" ? notice.sentMail : {};
  if (recipients.length > 0 && !isChatMessage) return recipients.map((one) => one.toLowerCase());
  // Who turns out to have his mail already gets no notice.
  const served = name === tool && !isError && String(input.to ?? "").match(/[^\s<>,;]+@[^\s<>,;]+/g);
  return served ? served.map((one) => one.toLowerCase()) : [input.message];
}
