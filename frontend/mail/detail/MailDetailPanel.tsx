import { Bot, Paperclip, Trash2, X } from "lucide-react";
import { Dialog } from "radix-ui";
import { useState } from "react";
import type { MailAccountView, MailAddress, MailMessage } from "../../../shared/mail.ts";
import { formatFileSize } from "../../messages/files/formatFileSize.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { ConfirmDialog } from "../../shell/ui/ConfirmDialog.tsx";
import { DialogFrame } from "../../shell/ui/Dialog.tsx";
import { Select } from "../../shell/ui/Select.tsx";
import { shownSubject } from "../list/presentation.ts";
import { mailProvider } from "../mailProvider.ts";
import { useFolders } from "../useFolders.ts";
import { MailHtmlFrame } from "./MailHtmlFrame.tsx";
import { MailText } from "./MailText.tsx";

interface MailDetailPanelProps {
  message: MailMessage;
  account: MailAccountView | undefined;
  onClose: () => void;
  onReply: (message: MailMessage) => void;
  /** Called when the message has been moved or deleted. */
  onChanged: () => void;
}

/** Shows one message in a dialog. For another message it has to be mounted anew, so give it a `key`. */
export function MailDetailPanel({ message, account, onClose, onReply, onChanged }: MailDetailPanelProps) {
  const { t, format, locale } = useI18n();
  const texts = useTexts(mailTexts).detail;
  const { mailbox, date, attachments, html, text } = message;
  const subject = shownSubject(message);
  const folders = useFolders(account);
  const [isBusy, setBusy] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const closeUnlessBusy = () => isBusy || onClose();

  async function act(work: Promise<unknown>, done: { title: string; message?: string }, failed: string) {
    setBusy(true);
    try {
      await work;
      useToastStore.getState().addToast({ type: "success", ...done });
      onChanged();
      onClose();
    } catch (error) {
      showFailure(failed, error);
    }
    setBusy(false);
  }

  const move = (target: string) => {
    const done = { title: texts.moveSuccess, message: format(texts.movedTo, { mailbox: target }) };
    void act(mailProvider.moveMessage(message, target), done, texts.moveFailed);
  };

  const remove = () => {
    setAsking(false);
    void act(mailProvider.deleteMessage(message), { title: texts.deleteSuccess }, texts.deleteFailed);
  };

  const time = date && new Date(date).toLocaleString(locale, { dateStyle: "long", timeStyle: "short" });
  return (
    // The keys scroll the mail at once. If it is in a frame, that takes them from the dialog when it has loaded.
    <DialogFrame open onClose={closeUnlessBusy} firstFocus="section" className="h-225 w-220 overflow-hidden">
      <Dialog.Title className="sr-only">{texts.dialogLabel}</Dialog.Title>
      <div className="flex items-start gap-3 px-5 pt-4">
        <div className="min-w-0 flex-1 select-text text-list">
          <h3 dir="auto" title={subject} className="mb-2 truncate text-left font-semibold text-h2 leading-7">
            {subject}
          </h3>
          <dl className="grid grid-cols-[auto_1fr] gap-x-3 gap-y-0.5">
            <People label={texts.from} people={message.from} />
            <People label={texts.to} people={message.to} />
          </dl>
          <p className="mt-0.5 truncate text-muted">{[time, account?.name].filter(Boolean).join(" · ")}</p>
        </div>
        <Button
          variant="ghost"
          aria-label={texts.close}
          title={texts.close}
          size="icon-xs"
          className="-mr-1.5"
          onClick={onClose}
        >
          <X size={16} />
        </Button>
      </div>
      <div className="flex items-center gap-2 px-5 py-3">
        <Button onClick={() => onReply(message)}>
          <Bot size={15} />
          {texts.replyWithAi}
        </Button>
        <Select
          portal
          value=""
          placeholder={texts.moveToPlaceholder}
          options={folders.filter((path) => path !== mailbox).map((path) => ({ value: path, label: path }))}
          disabled={isBusy || folders.length === 0}
          className="h-8 w-48 rounded-row"
          onChange={move}
        />
        <Button
          variant="ghost"
          disabled={isBusy}
          className="ml-auto text-danger hover:bg-danger-soft hover:text-danger"
          onClick={() => setAsking(true)}
        >
          <Trash2 size={15} />
          {texts.deleteButton}
        </Button>
      </div>
      {attachments.length > 0 && (
        <ul className="overlay-scroll flex max-h-22 shrink-0 flex-wrap gap-1.5 px-5 pb-3 text-note">
          {attachments.map(({ filename, contentType, size }, index) => (
            <li
              // biome-ignore lint/suspicious/noArrayIndexKey: names can repeat, and the list never changes
              key={index}
              title={contentType}
              className="flex h-7 max-w-100 items-center gap-1.5 rounded-badge border border-border bg-sunken px-2"
            >
              <Paperclip size={12} className="shrink-0 text-muted" />
              <span className="truncate">{filename}</span>
              <span className="shrink-0 text-muted tabular-nums">{formatFileSize(size)}</span>
            </li>
          ))}
          <li className="self-center text-muted">{texts.attachmentHint}</li>
        </ul>
      )}
      {html ? (
        <MailHtmlFrame
          html={html}
          label={texts.bodyLabel}
          className="min-h-0 flex-1 border-border border-t"
          onEscape={closeUnlessBusy}
        />
      ) : (
        <section
          // biome-ignore lint/a11y/noNoninteractiveTabindex: a long text is scrolled by keys too
          tabIndex={0}
          aria-label={texts.bodyLabel}
          className="-outline-offset-2 min-h-0 flex-1 select-text overflow-y-auto whitespace-pre-wrap break-words border-border border-t [unicode-bidi:plaintext] px-5 py-4 text-body"
        >
          {text.trim() ? <MailText text={text} /> : <span className="text-muted">{texts.noBody}</span>}
        </section>
      )}
      <ConfirmDialog
        open={isAsking}
        variant="danger"
        title={texts.deleteConfirmTitle}
        message={format(texts.deleteConfirmMessage, { subject })}
        confirmText={t.common.delete}
        cancelText={t.common.cancel}
        onConfirm={remove}
        onCancel={() => setAsking(false)}
      />
    </DialogFrame>
  );
}

function People({ label, people }: { label: string; people: MailAddress[] }) {
  const line = people.map(({ name, address }) => (name ? `${name} <${address}>` : address)).join(", ");
  const [only, another] = people;
  return (
    <>
      <dt className="text-muted">{label}</dt>
      <dd title={line} className="flex min-w-0 gap-1 text-secondary">
        {only?.name && !another ? (
          <>
            <span className="truncate">{only.name}</span>
            {/* The address is never cut short: a sender can choose any name, and only the address tells who he is. */}
            <span className="max-w-full shrink-0 break-all">{`<${only.address}>`}</span>
          </>
        ) : (
          <span className="truncate">{line || "—"}</span>
        )}
      </dd>
    </>
  );
}
