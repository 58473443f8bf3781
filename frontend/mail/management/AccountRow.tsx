import { CircleAlert, CircleCheck, LoaderCircle, Pencil, RefreshCw, Trash2 } from "lucide-react";
import type { MailAccountView } from "../../../shared/mail.ts";
import { failureInWords } from "../../shell/i18n/failureInWords.ts";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { emailAccountTexts } from "../../shell/i18n/texts/emailAccounts.ts";
import { Badge } from "../../shell/ui/Badge.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";

interface AccountRowProps {
  account: MailAccountView;
  isTesting: boolean;
  onTest: () => void;
  onEdit: () => void;
  onDelete: () => void;
}

export function AccountRow({ account, isTesting, onTest, onEdit, onDelete }: AccountRowProps) {
  const { t } = useI18n();
  const texts = useTexts(emailAccountTexts);
  const { name, displayName, email, provider } = account;
  const title = name || displayName || email;
  const extras = [
    title !== email && email,
    texts.providers[provider as keyof typeof texts.providers] ?? provider,
    account.defaultForSend && texts.defaultSendBadge,
    account.defaultForReceive && texts.defaultReceiveBadge,
  ];
  return (
    <li className="flex items-center gap-1 py-2.5 pr-2 pl-3.5">
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2">
          <span className="truncate font-medium">{title}</span>
          <StatusBadge account={account} />
        </div>
        <p className="mt-0.5 truncate text-muted text-note">{extras.filter(Boolean).join(" · ")}</p>
      </div>
      <IconButton label={texts.test} disabled={isTesting || !account.hasCredential} onClick={onTest}>
        {isTesting ? <LoaderCircle size={15} className="animate-spin" /> : <RefreshCw size={15} />}
      </IconButton>
      <IconButton label={texts.edit} onClick={onEdit}>
        <Pencil size={15} />
      </IconButton>
      <IconButton
        label={t.common.delete}
        className="hover:bg-danger-soft hover:text-danger"
        onClick={onDelete}
      >
        <Trash2 size={15} />
      </IconButton>
    </li>
  );
}

function StatusBadge({ account }: { account: MailAccountView }) {
  const texts = useTexts(emailAccountTexts);
  const { enabled, status, statusMessage, problems, hasCredential } = account;
  const title = problems?.map(failureInWords).join("\n") || statusMessage;
  if (!enabled) return <Badge>{texts.statusDisabled}</Badge>;
  if (status === "connected") {
    return (
      <Badge tone="success">
        <CircleCheck size={12} />
        {texts.statusConnected}
      </Badge>
    );
  }
  if (status === "error") {
    return (
      <Badge tone="danger" title={title}>
        <CircleAlert size={12} />
        {texts.statusError}
      </Badge>
    );
  }
  return (
    <Badge tone="warning" title={title}>
      <RefreshCw size={12} />
      {hasCredential ? texts.statusUntested : texts.statusMissingCredential}
    </Badge>
  );
}
