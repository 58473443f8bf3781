import { Search } from "lucide-react";
import { useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { FailureLine } from "../controls.tsx";
import { refresh, useLeadPageStore } from "../leadPageStore.ts";
import { BulkBar } from "./BulkBar.tsx";
import { LeadCompanyTable } from "./LeadCompanyTable.tsx";
import { LeadFilterBar } from "./LeadFilterBar.tsx";

export function CompanyList() {
  return (
    <>
      <LeadFilterBar />
      <Rows />
      <BulkBar />
    </>
  );
}

function Rows() {
  const { common, page, batch } = useTexts(leadTexts);
  const hasRows = useLeadPageStore((state) => state.companies.length > 0);
  const loading = useLeadPageStore((state) => state.loading);
  const error = useLeadPageStore((state) => state.error);
  const isBaseEmpty = useLeadPageStore((state) => state.stats?.companies === 0);
  if (hasRows) {
    return (
      <>
        <FailureLine message={error} className="mx-5 mb-2" />
        <LeadCompanyTable />
      </>
    );
  }
  if (error) return <ErrorState title={common.loadFailed} detail={error} fillsPage onRetry={refresh} />;
  if (loading) return <LoadingState className="px-5" />;
  return (
    <EmptyState
      icon={<Search size={28} />}
      title={isBaseEmpty ? page.noCustomers : page.noMatch}
      hint={isBaseEmpty ? batch.emptyHint : undefined}
      fillsPage
    />
  );
}
