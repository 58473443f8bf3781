import { CircleAlert, CircleCheck, Mail, Plus } from "lucide-react";
import { useState } from "react";
import type { MailAccountView } from "../../../shared/mail.ts";
import { InlineNotice } from "../../settings/views/InlineNotice.tsx";
import { useI18n, useTexts } from "../../shell/i18n/language.ts";
import { emailAccountTexts } from "../../shell/i18n/texts/emailAccounts.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { ConfirmDialog } from "../../shell/ui/ConfirmDialog.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { useMailPageStore } from "../mailPageStore.ts";
import { AccountForm } from "./AccountForm.tsx";
import { AccountRow } from "./AccountRow.tsx";
import { accountDraft, NEW_ACCOUNT } from "./accountDraft.ts";
import { SectionHead } from "./SectionHead.tsx";
import { type Outcome, useAccountEditor } from "./useAccountEditor.ts";

export function EmailAccountsSection() {
  const { t, format } = useI18n();
  const texts = useTexts(emailAccountTexts);
  const accounts = useMailPageStore((state) => state.accounts) ?? [];
  const accountsError = useMailPageStore((state) => state.accountsError);
  const editor = useAccountEditor();
  const [toDelete, setToDelete] = useState<MailAccountView>();
  const { form, isSaving, importable } = editor;
  const outcome = (
    <OutcomeLines lines={accountsError ? [{ ok: false, text: accountsError }] : editor.outcome} />
  );
  const legacyNotice = importable > 0 && (
    <InlineNotice>
      <div className="flex items-center justify-between gap-3">
        <div>
          <p className="font-medium">{texts.legacyFound}</p>
          <p className="text-note">{format(texts.legacyImportHint, { count: importable })}</p>
        </div>
        <Button variant="outline" size="sm" disabled={isSaving} onClick={() => void editor.importLegacy()}>
          {texts.importSecurely}
        </Button>
      </div>
    </InlineNotice>
  );

  if (form) {
    return (
      <div className="space-y-3">
        {!form.id && legacyNotice}
        <AccountForm
          draft={form}
          isSaving={isSaving}
          outcome={outcome}
          onChange={editor.changeForm}
          onSave={() => void editor.save(form)}
          onCancel={() => editor.showForm()}
        />
      </div>
    );
  }
  const add = (
    <Button onClick={() => editor.showForm(NEW_ACCOUNT)}>
      <Plus size={15} />
      {texts.addAccount}
    </Button>
  );
  return (
    <div className="space-y-3">
      <SectionHead title={texts.title} description={texts.description} aside={add} />
      {legacyNotice}
      {outcome}
      {accounts.length === 0 ? (
        <EmptyState
          icon={<Mail size={28} />}
          title={texts.emptyTitle}
          hint={texts.emptyDescription}
          className="rounded-card border border-border border-dashed"
        />
      ) : (
        <ul className="divide-y divide-border rounded-card border border-border">
          {accounts.map((account) => (
            <AccountRow
              key={account.id}
              account={account}
              isTesting={editor.testingId === account.id}
              onTest={() => void editor.test(account)}
              onEdit={() => editor.showForm(accountDraft(account))}
              onDelete={() => setToDelete(account)}
            />
          ))}
        </ul>
      )}
      <p className="text-muted text-note">{texts.aiHint}</p>
      <ConfirmDialog
        open={toDelete !== undefined}
        variant="danger"
        title={texts.deleteTitle}
        message={format(texts.deleteMessage, { name: toDelete?.name ?? "" })}
        confirmText={t.common.delete}
        cancelText={t.common.cancel}
        onConfirm={() => {
          if (toDelete) void editor.remove(toDelete);
          setToDelete(undefined);
        }}
        onCancel={() => setToDelete(undefined)}
      />
    </div>
  );
}

function OutcomeLines({ lines }: { lines: Outcome }) {
  if (lines.length === 0) return null;
  return (
    <div role="status" className="select-text space-y-1 rounded-row bg-sunken px-3 py-2 text-list">
      {lines.map(({ ok, text }) => {
        const Mark = ok ? CircleCheck : CircleAlert;
        return (
          <p key={text} className={`flex gap-2 ${ok ? "text-success" : "text-danger"}`}>
            <Mark size={14} className="mt-0.75 shrink-0" />
            <span className="min-w-0 break-words">{text}</span>
          </p>
        );
      })}
    </div>
  );
}
