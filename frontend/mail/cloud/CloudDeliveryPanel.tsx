import { CloudUpload, TriangleAlert } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { useStore } from "zustand";
import { useAuthStore } from "../../account/authStore.ts";
import { InlineNotice } from "../../settings/views/InlineNotice.tsx";
import { useTexts } from "../../shell/i18n/language.ts";
import { cloudMailTexts } from "../../shell/i18n/texts/cloudMail.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { PageHeader } from "../../shell/ui/PageHeader.tsx";
import { BulkActions } from "./BulkActions.tsx";
import { CloudCreditMeter } from "./CloudCreditMeter.tsx";
import { MigrateCreditDialog } from "./MigrateCreditDialog.tsx";
import { SendRecordFilters } from "./SendRecordFilters.tsx";
import { SendRecordList, StatusSummary } from "./SendRecordList.tsx";
import { SendRecords } from "./SendRecords.ts";
import { useCloudCredit } from "./useCloudCredit.ts";

/** Shows what the cloud service has sent for the user, in place of the list of mails. */
export function CloudDeliveryPanel({ onBack }: { onBack: () => void }) {
  const texts = useTexts(cloudMailTexts).cloud;
  const loginName = useAuthStore(({ user }) => user?.loginName);
  const signIn = <Button onClick={() => window.__tavoOpenLogin?.()}>{texts.signIn}</Button>;
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      {loginName === undefined ? (
        <>
          <Head onBack={onBack} />
          <EmptyState icon={<CloudUpload size={28} />} title={texts.signedOut} action={signIn} fillsPage />
        </>
      ) : (
        <Deliveries key={loginName} onBack={onBack} />
      )}
    </div>
  );
}

function Head({ onBack, children }: { onBack: () => void; children?: ReactNode }) {
  const { cloud, deliveryCard } = useTexts(cloudMailTexts);
  return (
    <PageHeader title={deliveryCard.title} back={{ label: cloud.back, onBack }}>
      {children}
    </PageHeader>
  );
}

function Deliveries({ onBack }: { onBack: () => void }) {
  const { cloud: texts, credit: creditTexts } = useTexts(cloudMailTexts);
  const [list] = useState(() => new SendRecords());
  const { filters, records, summary, queue, isLoading, error } = useStore(list.store);
  const { credit, isRefreshing, error: creditError, refresh: refreshCredit } = useCloudCredit();
  const [isMigrating, setMigrating] = useState(false);
  useEffect(() => list.reload(), [list]);
  const refresh = () => {
    list.reload();
    void refreshCredit();
  };

  const problems = [
    creditError && `${creditTexts.loadFailed} · ${creditError}`,
    summary && error && `${texts.loadFailed} · ${error}`,
  ].filter(Boolean);
  const drawRecords = () => {
    if (!summary && error)
      return <ErrorState title={texts.loadFailed} detail={error} fillsPage onRetry={refresh} />;
    if (!summary) return <LoadingState />;
    if (records.length > 0) return <SendRecordList records={records} />;
    return (
      <EmptyState icon={<CloudUpload size={28} />} title={texts.empty} hint={texts.emptyHint} fillsPage />
    );
  };
  return (
    <>
      <Head onBack={onBack}>
        <CloudCreditMeter
          credit={credit}
          refreshing={isRefreshing}
          onRecharge={() => setMigrating(true)}
          onRefresh={refresh}
        />
      </Head>
      <div className="flex shrink-0 flex-wrap items-center gap-2 px-5 pb-2">
        <SendRecordFilters filters={filters} onChange={(changes) => list.filter(changes)} />
        <BulkActions onDone={refresh} />
      </div>
      {summary && <StatusSummary summary={summary} queue={queue} />}
      {problems.map((problem) => (
        <div key={problem} className="select-text px-5 pb-2">
          <InlineNotice tone="warning" icon={<TriangleAlert size={14} />}>
            {problem}
          </InlineNotice>
        </div>
      ))}
      <div aria-busy={isLoading} className="overlay-scroll min-h-0 flex-1 border-border border-t p-2">
        {drawRecords()}
        {records.length < (summary?.Total ?? 0) && (
          <div className="flex justify-center py-3">
            <Button variant="outline" size="sm" disabled={isLoading} onClick={() => list.loadMore()}>
              {texts.loadMore}
            </Button>
          </div>
        )}
      </div>
      {isMigrating && (
        <MigrateCreditDialog
          jovCredit={credit?.ThirdPartyCredit}
          onClose={() => setMigrating(false)}
          onMigrated={refreshCredit}
        />
      )}
    </>
  );
}
