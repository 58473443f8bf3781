import { CircleAlert, Clock, LibraryBig, Plus } from "lucide-react";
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
import { useKnowledgeBaseStore } from "./store/knowledgeBaseStore.ts";

export default function KnowledgeBasePanel() {
  const texts = useTexts(cloudKnowledgeTexts).panel;
  const loginName = useAuthStore(({ user }) => user?.loginName);
  const status = useKnowledgeBaseStore(({ kbAccount }) => kbAccount?.Status);
  const isBlocked = status === "已过期" || status === "已禁用";
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <PageHeader title={texts.title} description={texts.description}>
        {loginName !== undefined && (
          <Button
            disabled={isBlocked}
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
        <KnowledgeBases key={loginName} blockedBy={isBlocked ? status : undefined} />
      )}
    </div>
  );
}

function KnowledgeBases({ blockedBy }: { blockedBy: "已过期" | "已禁用" | undefined }) {
  const page = useKnowledgeBaseStore(({ kbPageNum }) => kbPageNum);
  const keyword = useKnowledgeBaseStore(({ kbKeyword }) => kbKeyword);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the store reads page and keyword itself
  useEffect(() => {
    const { fetchKbList, fetchKbAccount } = useKnowledgeBaseStore.getState();
    void fetchKbList();
    void fetchKbAccount();
  }, [page, keyword]);
  return (
    <>
      <AccountCard />
      <div className="relative flex min-h-0 flex-1 border-border border-t">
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
        {blockedBy && <BlockedNotice status={blockedBy} />}
      </div>
      <CreateKnowledgeBaseDialog />
      <EditKnowledgeBaseDialog />
      <DeleteKbConfirmDialog />
      <DeleteDocConfirmDialog />
    </>
  );
}

function BlockedNotice({ status }: { status: "已过期" | "已禁用" }) {
  const texts = useTexts(cloudKnowledgeTexts).panel;
  const isExpired = status === "已过期";
  const Icon = isExpired ? Clock : CircleAlert;
  return (
    <section className="absolute inset-0 grid place-items-center p-6">
      <div className="w-95 max-w-full rounded-dialog border border-border bg-card p-6 text-center shadow-dialog">
        <Icon size={28} className={classNames("mx-auto", isExpired ? "text-warning" : "text-danger")} />
        <h2 className="mt-3 font-semibold text-h3">
          {format(texts.blockedTitle, {
            status: isExpired ? texts.statusExpired : texts.statusDisabled,
          })}
        </h2>
        <p className="mt-1.5 text-balance text-list text-secondary">
          {isExpired ? texts.expiredMessage : texts.disabledMessage}
        </p>
        <Button className="mt-5" onClick={() => window.__tavoOpenCustomerService?.()}>
          {texts.contactSupport}
        </Button>
      </div>
    </section>
  );
}
