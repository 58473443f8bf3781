/*
 * Lays out the knowledge base page and decides between three views: signed out, usable and
 * blocked. The login name chooses whether the lists are mounted at all, and the account's status,
 * read from the shared store, decides whether they can be used. Mounting the lists starts the
 * loads; the child components then read the results from the same store. The dialogs are mounted
 * once here and open themselves when the store says so.
 */
import { LibraryBig, Plus } from "lucide-react";
import { useEffect } from "react";
import { useAuthStore } from "../account/authStore.ts";
import { classNames } from "../shell/classNames.ts";
import { format, useTexts } from "../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../shell/i18n/texts/cloudKnowledge.ts";
import { Button } from "../shell/ui/Button.tsx";
import { EmptyState } from "../shell/ui/EmptyState.tsx";
import { PageHeader } from "../shell/ui/PageHeader.tsx";
import { AccountCard } from "./AccountCard.tsx";
import { DeleteDocConfirmDialog, DeleteKbConfirmDialog } from "./bases/DeleteConfirmDialogs.tsx";
import { KnowledgeBaseList } from "./bases/KnowledgeBaseList.tsx";
import { CreateKnowledgeBaseDialog, EditKnowledgeBaseDialog } from "./bases/NameDialogs.tsx";
import { DocumentList } from "./documents/DocumentList.tsx";
import { BlockedNotice, type BlockedStatus, blockedStatus, serviceLook } from "./ServiceStatus.tsx";
import { useKnowledgeBaseStore } from "./store/knowledgeBaseStore.ts";

export default function KnowledgeBasePanel() {
  const texts = useTexts(cloudKnowledgeTexts).panel;
  const loginName = useAuthStore(({ user }) => user?.loginName);
  // Undefined as long as no account is loaded, so the page is not blocked while its state is still
  // unknown. The selector returns a plain string or undefined, so a new account record with the
  // same status causes no render here.
  const blockedBy = useKnowledgeBaseStore(({ kbAccount }) => blockedStatus(kbAccount?.Status));
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col overflow-y-auto">
      <PageHeader title={texts.title} description={texts.description}>
        {loginName !== undefined && (
          <Button
            disabled={blockedBy !== undefined}
            onClick={() => useKnowledgeBaseStore.getState().setShowCreateKbDialog(true)}
          >
            <Plus size={16} />
            {texts.create}
          </Button>
        )}
      </PageHeader>
      {loginName === undefined ? (
        <EmptyState
          icon={<LibraryBig size={28} />}
          title={texts.signedOut}
          hint={texts.signedOutHint}
          action={<Button onClick={() => window.__tavoOpenLogin?.()}>{texts.signIn}</Button>}
          fillsPage
        />
      ) : (
        <KnowledgeBases key={loginName} blockedBy={blockedBy} />
      )}
    </div>
  );
}

/**
 * The parent keys this component by login name, so a change of account mounts it afresh and runs
 * the loads again even if page and keyword are the same.
 */
function KnowledgeBases({ blockedBy }: { blockedBy: BlockedStatus | undefined }) {
  const texts = useTexts(cloudKnowledgeTexts).panel;
  const page = useKnowledgeBaseStore(({ kbPageNum }) => kbPageNum);
  const keyword = useKnowledgeBaseStore(({ kbKeyword }) => kbKeyword);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the store reads page and keyword itself
  useEffect(() => {
    // Runs on mount and after each change of page or keyword. Setting either in the store is
    // therefore enough to load the matching list, and the account's figures are fetched again with
    // it. The two requests do not wait for each other.
    const { fetchKbList, fetchKbAccount } = useKnowledgeBaseStore.getState();
    void fetchKbList();
    void fetchKbAccount();
  }, [page, keyword]);
  // When blocked, the lists stay visible but faded. The inert attribute also keeps keyboard focus
  // out, which the pointer styles alone would not do. The notice is a sibling of the inert
  // element, not a child, so that its button still works.
  return (
    <>
      <AccountCard />
      <div className="relative flex min-h-80 flex-1 border-border border-t">
        <div
          inert={blockedBy !== undefined}
          className={classNames(
            "flex min-w-0 flex-1",
            blockedBy && "pointer-events-none select-none opacity-25 blur-[3px]",
          )}
        >
          <KnowledgeBaseList />
          <DocumentList />
        </div>
        {blockedBy && (
          <BlockedNotice
            status={blockedBy}
            title={format(texts.blockedTitle, { status: texts[serviceLook(blockedBy).name] })}
            message={blockedBy === "已过期" ? texts.expiredMessage : texts.disabledMessage}
            contact={texts.contactSupport}
          />
        )}
      </div>
      <CreateKnowledgeBaseDialog />
      <EditKnowledgeBaseDialog />
      <DeleteKbConfirmDialog />
      <DeleteDocConfirmDialog />
    </>
  );
}
