import type { ChatToolCall, SentMailNotice } from "../../../shared/conversation.ts";

/** What has become of the mails of some calls, without the tries that later ones to the same people have followed. */
export function mailNotices(calls: readonly ChatToolCall[]): SentMailNotice[] {
  const notices = calls.flatMap(({ noticeCard }) => (noticeCard?.type === "sent-mail" ? noticeCard : []));
  const addressesOf = ({ sentMail }: SentMailNotice) => sentMail.recipients.map((one) => one.toLowerCase());
  return notices.filter((notice, place) => {
    const later = new Set(notices.slice(place + 1).flatMap(addressesOf));
    return notice.sentMail.state !== "failed" || !addressesOf(notice).every((one) => later.has(one));
  });
}
