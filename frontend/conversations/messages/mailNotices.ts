import type { ChatToolCall, SentMailNotice } from "../../../shared/conversation.ts";

/**
 * What has become of the mails of some calls, and which chat messages have not left, without the tries that later
 * ones have followed.
 */
export function mailNotices(calls: readonly ChatToolCall[]): SentMailNotice[] {
  return calls.flatMap((call, place) => {
    const { noticeCard: notice } = call;
    if (notice?.type !== "sent-mail") return [];
    const later = new Set(calls.slice(place + 1).flatMap(marksOf));
    return notice.sentMail.state === "failed" && marksOf(call).every((mark) => later.has(mark)) ? [] : notice;
  });
}

/** A mail is tried again to the same people, a chat message with the same text. */
function marksOf({ input, noticeCard: notice }: ChatToolCall): unknown[] {
  const recipients = notice?.type === "sent-mail" ? notice.sentMail.recipients : [];
  return recipients.length > 0 ? recipients.map((one) => one.toLowerCase()) : [input.message];
}
