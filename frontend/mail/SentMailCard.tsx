import { MailCheck, MailQuestionMark, MailX } from "lucide-react";
import { useShallow } from "zustand/react/shallow";
import type { SentMailNotice } from "../../shared/conversation.ts";
import { mailNotices } from "../../shared/mailNotices.ts";
import { useChatStore } from "../conversations/chat/chatStore.ts";
import { classNames } from "../shell/classNames.ts";
import type { NoticeCardProps } from "../shell/features/Feature.ts";
import { format, useTexts } from "../shell/i18n/language.ts";
import { mailTexts } from "../shell/i18n/texts/mail.ts";

/** To whom an answer's calls have sent what, and to whom not. The first of their cards draws the list of all. */
export default function SentMailCard({ conversationId, messageId, card }: NoticeCardProps) {
  const texts = useTexts(mailTexts).sentByAgent;
  const cards = useChatStore(
    useShallow(({ conversations }) => {
      const answer = conversations[conversationId]?.messages.find(({ id }) => id === messageId);
      return mailNotices(answer?.role === "assistant" ? (answer.toolCalls ?? []) : []);
    }),
  );
  if (card !== cards[0]) return null;
  return (
    <ul
      aria-label={texts.label}
      className="mt-2 max-h-44 w-fit max-w-full select-text space-y-1 overflow-y-auto rounded-row border border-border px-2.5 py-1 text-list text-secondary"
    >
      {linesOf(cards).map(({ id, recipients, rejected, subject, state }) => (
        <li key={id} className="flex items-start gap-1.5">
          <Mark state={state} />
          <span className="wrap-anywhere min-w-0">
            {format(texts[state], { recipients: recipients.join(texts.separator) || texts.chatMessage })}
            <b className="ml-1.5 font-medium text-primary">{subject}</b>
            {rejected.length > 0 && (
              <span className="ml-1.5 text-danger">
                {format(texts.rejected, { recipients: rejected.join(texts.separator) })}
              </span>
            )}
          </span>
        </li>
      ))}
    </ul>
  );
}

/** A notice to many takes one. What has not left comes first: of a long list, the end is out of sight. */
function linesOf(cards: SentMailNotice[]) {
  const isSent = ({ sentMail }: SentMailNotice) => Number(sentMail.state === "sent");
  const sorted = cards.toSorted((a, b) => isSent(a) - isSent(b));
  const alike = Map.groupBy(sorted, ({ sentMail: { state, subject, rejected } }) =>
    JSON.stringify([state, subject, rejected]),
  );
  return [...alike.values()].flatMap(([first, ...others]) => {
    if (!first) return [];
    const recipients = [first, ...others].flatMap(({ sentMail }) => sentMail.recipients);
    return { ...first.sentMail, id: first.id, recipients };
  });
}

const MARKS = {
  sent: [MailCheck, "text-success"],
  queued: [MailCheck, "text-success"],
  unconfirmed: [MailQuestionMark, "text-warning"],
  failed: [MailX, "text-danger"],
  served: [MailCheck, "text-muted"],
} as const;

function Mark({ state }: { state: keyof typeof MARKS }) {
  const [Icon, colour] = MARKS[state];
  return <Icon size={14} className={classNames("mt-0.75 shrink-0", colour)} />;
}
