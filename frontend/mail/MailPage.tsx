/*
 * Draws the mail page: header, mailboxes, the opened message and the dialog for managing accounts.
 * Accounts, filter and open message live in the mail page store, which the parts here read on
 * their own, while this component itself keeps only whether the dialog or the cloud panel is
 * showing. Accounts are loaded on mount and again when the dialog closes. Depending on the outcome
 * the page shows an error, a loading state, the mailboxes or an invitation to add one.
 */
import { Mail, Plus } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { type MailAccountView, mailKey } from "../../shared/mail.ts";
import { useTexts } from "../shell/i18n/language.ts";
import { mailTexts } from "../shell/i18n/texts/mail.ts";
import { productEdition } from "../shell/productEdition.ts";
import { Button } from "../shell/ui/Button.tsx";
import { EmptyState } from "../shell/ui/EmptyState.tsx";
import { ErrorState } from "../shell/ui/ErrorState.tsx";
import { LoadingState } from "../shell/ui/LoadingState.tsx";
import { PageHeader } from "../shell/ui/PageHeader.tsx";
import { CloudDeliveryPanel } from "./cloud/CloudDeliveryPanel.tsx";
import { isCloudMailOffered } from "./cloud/isCloudMailOffered.ts";
import { MailDeliveryCard } from "./cloud/MailDeliveryCard.tsx";
import { MailDetailPanel } from "./detail/MailDetailPanel.tsx";
import { discussInChat } from "./discussInChat.ts";
import { MailFolderNav } from "./list/MailFolderNav.tsx";
import { MailRecordsTable } from "./list/MailRecordsTable.tsx";
import { refreshRecords } from "./list/shownRecords.ts";
import { ALL_ACCOUNTS } from "./MailSyncCoordinator.ts";
import { MailToolbar } from "./MailToolbar.tsx";
import { closeDetail, forgetMessage, leavePage, loadAccounts, useMailPageStore } from "./mailPageStore.ts";
import { MailManagementDialog } from "./management/MailManagementDialog.tsx";

export default function MailPage() {
  const texts = useTexts(mailTexts).page;
  const accounts = useMailPageStore((state) => state.accounts);
  const accountsError = useMailPageStore((state) => state.accountsError);
  const [isManaging, setManaging] = useState(false);
  const [showsCloud, setShowsCloud] = useState(false);
  // `leavePage` is returned as the cleanup, so it runs when the page unmounts.
  useEffect(() => {
    void loadAccounts();
    return leavePage;
  }, []);

  // Replaces the whole page, but `MailPage` itself stays mounted. Opening the panel therefore does
  // not run `leavePage`, and coming back does not load the accounts again.
  if (showsCloud) return <CloudDeliveryPanel onBack={() => setShowsCloud(false)} />;

  const manage = () => setManaging(true);
  const drawMail = () => {
    // The error is checked before the accounts. After a failed first load there are none, and the
    // page would otherwise seem to load forever.
    if (accountsError) {
      return (
        <ErrorState title={texts.accountsFailed} detail={accountsError} fillsPage onRetry={loadAccounts} />
      );
    }
    // Missing accounts mean "not loaded yet". An empty list is an answer, and leads to the empty
    // state below.
    if (!accounts) return <LoadingState className="px-5 py-4" />;
    if (accounts.length > 0) return <Mailboxes accounts={accounts} onManage={manage} />;
    const action = (
      <Button onClick={manage}>
        <Plus size={15} />
        {texts.addMailbox}
      </Button>
    );
    return <EmptyState icon={<Mail size={28} />} title={texts.noAccount} action={action} fillsPage />;
  };

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <PageHeader title={productEdition.navigation.communication}>
        {isCloudMailOffered() && <MailDeliveryCard onOpen={() => setShowsCloud(true)} />}
      </PageHeader>
      {drawMail()}
      <OpenMessage />
      <MailManagementDialog
        open={isManaging}
        onClose={() => {
          // Accounts may have been added, changed or removed in the dialog, so closing it loads
          // them again.
          setManaging(false);
          void loadAccounts();
        }}
      />
    </div>
  );
}

/**
 * Narrows the accounts to those the filter means and hands them to the table.
 */
function Mailboxes({ accounts, onManage }: { accounts: MailAccountView[]; onManage: () => void }) {
  const filterId = useMailPageStore((state) => state.filterId);
  // "All accounts" leaves out disabled ones, but an account picked by its id is shown even if
  // disabled. The memo keeps the same array between renders until the accounts or the filter
  // change.
  const shown = useMemo(
    () => accounts.filter(({ id, enabled }) => (filterId === ALL_ACCOUNTS ? enabled : id === filterId)),
    [accounts, filterId],
  );
  // Folders belong to one account, so they appear only if exactly one is shown. That includes "all
  // accounts" when, of two accounts, one is disabled.
  const [only, another] = shown;
  return (
    <>
      <MailToolbar accounts={accounts} onManage={onManage} />
      {only && !another && <MailFolderNav account={only} />}
      <MailRecordsTable accounts={shown} />
    </>
  );
}

/**
 * Reads the open message from the store by itself, so opening or closing one does not render the
 * whole page again.
 */
function OpenMessage() {
  const message = useMailPageStore((state) => state.openMessage);
  // Undefined while the accounts are loading or if the message's account is no longer among them.
  // The panel is drawn even then.
  const account = useMailPageStore(({ accounts }) => accounts?.find(({ id }) => id === message?.accountId));
  if (!message) return null;
  // The key gives each message a fresh panel, so no local state carries over from the one shown
  // before.
  return (
    <MailDetailPanel
      key={mailKey(message)}
      message={message}
      account={account}
      onClose={() => closeDetail(message)}
      onReply={discussInChat}
      onChanged={() => {
        // The changed message is dropped from the store first, and then the list is read again.
        forgetMessage(message);
        refreshRecords();
      }}
    />
  );
}
