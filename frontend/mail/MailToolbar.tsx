/*
 * Draws the bar above the mail list in one of two forms. Normally it offers the account filter,
 * inbox or sent, the search, a refresh and the account management. While mails are ticked or being
 * deleted, a bar with the count and the delete button takes its place. Both work on the mail page
 * store: controls write to it or call its actions, and the bar draws itself again from the result,
 * so only the open confirmation is kept locally.
 */
import { RefreshCw, Settings2, Trash2 } from "lucide-react";
import { useState } from "react";
import { useStore } from "zustand";
import type { MailAccountView } from "../../shared/mail.ts";
import { classNames } from "../shell/classNames.ts";
import { useI18n, useTexts } from "../shell/i18n/language.ts";
import { mailTexts } from "../shell/i18n/texts/mail.ts";
import { Button } from "../shell/ui/Button.tsx";
import { ConfirmDialog } from "../shell/ui/ConfirmDialog.tsx";
import { IconButton } from "../shell/ui/IconButton.tsx";
import { SearchField } from "../shell/ui/SearchField.tsx";
import { SegmentedControl } from "../shell/ui/SegmentedControl.tsx";
import { LabelledSelect } from "./LabelledSelect.tsx";
import { shownRecords } from "./list/shownRecords.ts";
import { ALL_ACCOUNTS } from "./MailSyncCoordinator.ts";
import { deleteSelected, showView, synchronize, useMailPageStore } from "./mailPageStore.ts";

/**
 * Shared by both bars, so the list below does not jump when one replaces the other.
 */
const BAR = "flex h-12 shrink-0 items-center gap-2 px-5";

export function MailToolbar({ accounts, onManage }: { accounts: MailAccountView[]; onManage: () => void }) {
  const { format } = useI18n();
  const texts = useTexts(mailTexts).page;
  // Called without a selector, so the bar renders again on any change in this store. `syncs` is a
  // count: the refresh icon spins as long as it is above 0.
  const { filterId, mode, query, syncs, selection, isDeleting } = useMailPageStore();
  // The selector returns a number, so a change in the records renders the bar again only if the
  // count differs. It counts the records in the list's store, not all mails on the server.
  const unreadCount = useStore(
    shownRecords.store,
    ({ items }) => items.filter(({ unread }) => unread).length,
  );
  // `isDeleting` is checked too, so the bar stays until the deletion has ended, even if the
  // selection is emptied before that. It comes after the hooks, which must run in each render.
  if (selection.size > 0 || isDeleting)
    return <SelectionBar count={selection.size} isDeleting={isDeleting} />;
  return (
    <div className={BAR}>
      <LabelledSelect
        label={texts.accountLabel}
        className="w-52"
        value={filterId}
        options={[
          { value: ALL_ACCOUNTS, label: texts.allAccounts },
          ...accounts.map(({ id, name }) => ({ value: id, label: name })),
        ]}
        onChange={(filterId) => {
          // Picking an account changes the view at once and also starts a sync, without waiting
          // for it. Switching between inbox and sent only changes the view.
          showView({ filterId });
          void synchronize();
        }}
      />
      <SegmentedControl
        label={texts.modeLabel}
        value={mode}
        options={[
          { value: "inbox", label: texts.received },
          { value: "sent", label: texts.sent },
        ]}
        onChange={(mode) => showView({ mode })}
      />
      <span className="min-w-0 flex-1 truncate pl-1 text-muted text-note tabular-nums">
        {mode === "inbox" && unreadCount > 0 && format(texts.unreadCount, { count: unreadCount })}
      </span>
      <SearchField
        label={texts.searchPlaceholder}
        className="w-60 min-w-18"
        value={query}
        onChange={(query) => useMailPageStore.setState({ query })}
      />
      <IconButton label={texts.refresh} aria-busy={syncs > 0} onClick={() => void synchronize()}>
        <RefreshCw size={15} className={classNames(syncs > 0 && "animate-spin")} />
      </IconButton>
      <Button variant="outline" onClick={onManage}>
        <Settings2 size={15} />
        {texts.manage}
      </Button>
    </div>
  );
}

/**
 * Deletes only after a confirmation. Both buttons are disabled while a deletion runs, so it cannot
 * be started twice and the selection cannot be cleared under it. Clearing puts a new `Map` in the
 * store instead of emptying the old one, because zustand notices changes by reference.
 */
function SelectionBar({ count, isDeleting }: { count: number; isDeleting: boolean }) {
  const { t, format } = useI18n();
  const texts = useTexts(mailTexts).page;
  // Only says whether the question is open. Cancelling resets it and leaves the selection as it
  // was.
  const [isAsking, setAsking] = useState(false);
  return (
    <div className={BAR}>
      <span role="status" className="mr-1 font-medium text-list tabular-nums">
        {format(texts.selectedCount, { count })}
      </span>
      <Button variant="destructive" disabled={isDeleting} onClick={() => setAsking(true)}>
        <Trash2 size={15} />
        {isDeleting ? texts.deleting : t.common.delete}
      </Button>
      <Button
        variant="ghost"
        disabled={isDeleting}
        onClick={() => useMailPageStore.setState({ selection: new Map() })}
      >
        {texts.clearSelection}
      </Button>
      <ConfirmDialog
        open={isAsking}
        variant="danger"
        title={format(texts.deleteTitle, { count })}
        message={texts.deleteMessage}
        confirmText={t.common.delete}
        cancelText={t.common.cancel}
        onConfirm={() => {
          // The dialog closes before the deletion starts. From then on the label of the delete
          // button shows the progress, by way of `isDeleting`.
          setAsking(false);
          void deleteSelected();
        }}
        onCancel={() => setAsking(false)}
      />
    </div>
  );
}
