import { LoaderCircle, MessageSquarePlus, Paperclip } from "lucide-react";
import { memo } from "react";
import { firstName, type MailMessageSummary, mailKey } from "../../../shared/mail.ts";
import { classNames } from "../../shell/classNames.ts";
import { format, useTexts } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { discussInChat } from "../discussInChat.ts";
import { openDetail, setSelected, useMailPageStore } from "../mailPageStore.ts";
import type { MailMode } from "./MailRecords.ts";
import { formatDateTime, shownSubject } from "./presentation.ts";

const ON_HOVER = "opacity-0 group-hover:opacity-100 group-has-focus-visible:opacity-100";

interface MailRowProps {
  message: MailMessageSummary;
  mode: MailMode;
  /** Only set if the list contains the mails of several accounts. */
  accountAddress: string | undefined;
}

export const MailRow = memo(function MailRow({ message, mode, accountAddress }: MailRowProps) {
  const texts = useTexts(mailTexts).records;
  const key = mailKey(message);
  const isSelected = useMailPageStore(({ selection }) => selection.has(key));
  const isSelecting = useMailPageStore(({ selection }) => selection.size > 0);
  const isOpening = useMailPageStore(({ openingKey }) => openingKey === key);
  const { snippet, unread, date } = message;
  const subject = shownSubject(message);
  const people = mode === "inbox" ? message.from : message.to;
  const contact = firstName(people) || (mode === "inbox" ? texts.unknownSender : texts.unknownRecipient);
  const weight = unread ? "font-semibold text-primary" : "text-secondary";
  return (
    <li
      className={classNames(
        "group flex h-11 items-center rounded-row pr-1 text-list transition-colors duration-120",
        isSelected || isOpening ? "bg-accent-soft" : "hover:bg-hover",
      )}
    >
      <label
        className={classNames(
          "grid h-full w-8 shrink-0 cursor-pointer place-items-center",
          !isSelecting && ON_HOVER,
        )}
      >
        <input
          type="checkbox"
          aria-label={format(texts.select, { subject })}
          className="size-3.5 cursor-pointer accent-accent"
          checked={isSelected}
          onChange={({ target }) => setSelected(message, target.checked)}
        />
      </label>
      <button
        type="button"
        aria-busy={isOpening}
        className="-outline-offset-2 flex h-full min-w-0 flex-1 items-center gap-3 rounded-row pr-2 text-left"
        onClick={() => void openDetail(message)}
      >
        <span className="-mr-1 grid w-3 shrink-0 place-items-center text-accent">
          {isOpening && <LoaderCircle size={12} className="animate-spin" />}
          {unread && !isOpening && (
            <span role="img" aria-label={texts.unread} className="size-1.5 rounded-full bg-current" />
          )}
        </span>
        <span
          dir="auto"
          title={people[0]?.address}
          className={classNames("w-45 max-w-1/4 shrink-0 truncate text-left", weight)}
        >
          {contact}
        </span>
        <span className="min-w-0 flex-1 truncate text-muted">
          <bdi className={classNames("mr-2", weight)}>{subject}</bdi>{" "}
          <bdi>{snippet || accountAddress || people[0]?.address || "—"}</bdi>
        </span>
        {message.hasAttachments && (
          <Paperclip role="img" aria-label={texts.hasAttachments} size={14} className="shrink-0 text-muted" />
        )}
        <time dateTime={date} className="min-w-9 shrink-0 text-right text-muted text-note tabular-nums">
          {formatDateTime(date)}
        </time>
      </button>
      <IconButton
        label={texts.addToChat}
        size="icon-xs"
        className={ON_HOVER}
        onClick={() => discussInChat(message)}
      >
        <MessageSquarePlus size={15} />
      </IconButton>
    </li>
  );
});
