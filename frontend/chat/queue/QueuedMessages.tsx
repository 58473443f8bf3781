import { ArrowUp, LoaderCircle, Paperclip, Pencil, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import type { QueuedChatMessage } from "../../run/admission/QueuedChatMessageStore.ts";
import { classNames } from "../../shell/classNames.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { isSteerable, steerQueuedMessage } from "./steerQueuedMessage.ts";

interface QueuedMessagesProps {
  messages: readonly QueuedChatMessage[];
  /** Whether there is a turn that a message could be fed into. */
  isRunning: boolean;
  onEdit: (message: QueuedChatMessage) => void;
  onRemove: (id: string) => void;
  /** Sends the queued messages after all, although the turn before them has failed. */
  onResume?: () => void;
}

export function QueuedMessages({ messages, isRunning, onEdit, onRemove, onResume }: QueuedMessagesProps) {
  const { t, format } = useI18n();
  const texts = t.chatExtras.queued;
  const isSteering = messages.some(({ steering }) => steering);
  if (messages.length === 0) return null;
  return (
    <section
      aria-label={format(texts.ariaLabel, { count: messages.length })}
      className="mx-4 rounded-t-card border border-border border-b-0 bg-sunken"
    >
      <ul className="overlay-scroll max-h-48 py-1">
        {messages.map((message, index) => (
          <QueuedRow key={message.id} message={message}>
            {isRunning && isSteerable(message) && (
              <Button
                variant="ghost"
                size="sm"
                title={texts.steerTitle}
                aria-label={texts.steerAria}
                disabled={isSteering}
                onClick={() => void steerQueuedMessage(message)}
              >
                <ArrowUp size={13} />
                {texts.steer}
              </Button>
            )}
            {onResume && index === 0 && (
              <Button variant="ghost" size="sm" title={texts.resumeTitle} onClick={onResume}>
                <ArrowUp size={13} />
                {texts.resume}
              </Button>
            )}
            <IconButton
              label={texts.editTitle}
              aria-label={texts.editAria}
              size="icon-xs"
              onClick={() => onEdit(message)}
            >
              <Pencil size={13} />
            </IconButton>
            <IconButton
              label={texts.removeAria}
              size="icon-xs"
              // Ignore the second press of a double click: it would remove the next message.
              onClick={({ detail }) => detail < 2 && onRemove(message.id)}
            >
              <Trash2 size={13} />
            </IconButton>
          </QueuedRow>
        ))}
      </ul>
    </section>
  );
}

function QueuedRow({ message, children }: { message: QueuedChatMessage; children: ReactNode }) {
  const { t, format } = useI18n();
  const texts = t.chatExtras.queued;
  const { text, images, files, steering } = message;
  const attachments = [
    images.length > 0 && format(texts.imageCount, { count: images.length }),
    files.length > 0 && format(texts.fileCount, { count: files.length }),
  ].filter(Boolean);
  return (
    <li className="flex h-8 items-center gap-1 pr-1.5 pl-3 text-list">
      {attachments.length > 0 && (
        <span title={attachments.join("、")}>
          <Paperclip size={13} className="mr-1 text-muted" />
        </span>
      )}
      <span className={classNames("min-w-0 flex-1 truncate", steering && "text-muted")}>
        {text || (files.length > 0 ? texts.fileAttachment : texts.imageAttachment)}
      </span>
      {steering ? (
        <span className="flex items-center gap-1.5 pr-1.5 text-muted text-note">
          <LoaderCircle size={13} className="animate-spin" />
          {texts.sending}
        </span>
      ) : (
        children
      )}
    </li>
  );
}
