import { Check, Copy, type LucideIcon, Pencil, RotateCcw, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { useCopy } from "../../shell/ui/useCopy.ts";
import { formatFullTime, formatRelativeTime } from "../user/relativeTime.ts";

interface MessageActionsProps {
  message: ChatMessage;
  text: string;
  /** The text as HTML. It is copied along with the plain text, so that a mail or a Word document gets it formatted. */
  html?: () => Promise<Blob>;
  onEdit?: () => void;
  onRegenerate?: () => void;
  onDelete?: () => void;
  /** Further buttons, before the one that deletes. */
  children?: ReactNode;
}

/** What can be done with a message, and when it was written. */
export function MessageActions({
  message,
  text,
  html,
  onEdit,
  onRegenerate,
  onDelete,
  children,
}: MessageActionsProps) {
  const { t } = useI18n();
  const { copied, copy } = useCopy();
  const actions: [label: string, Icon: LucideIcon, act: (() => void) | undefined][] = [
    [t.chat.copy, copied ? Check : Copy, () => copy(text, html?.())],
    [t.chat.edit, Pencil, onEdit],
    [t.chat.regenerate, RotateCcw, onRegenerate],
  ];
  return (
    <>
      {actions.map(
        ([label, Icon, act]) =>
          act && (
            <IconButton key={label} label={label} size="icon-xs" onClick={act}>
              <Icon size={14} />
            </IconButton>
          ),
      )}
      {children}
      {onDelete && (
        <IconButton label={t.common.delete} size="icon-xs" onClick={onDelete}>
          <Trash2 size={14} />
        </IconButton>
      )}
      {message.timestamp > 0 && (
        <time title={formatFullTime(message.timestamp)} className="px-1.5 text-muted text-note tabular-nums">
          {formatRelativeTime(message.timestamp)}
        </time>
      )}
    </>
  );
}
