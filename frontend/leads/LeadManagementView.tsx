/*
 * Draws the customer page from the shared page store: key figures on top, then either the cleanup
 * panel or one of two lists, plus the company drawer and the outreach dialog as soon as the store
 * names a company or a setup. The parts pass each other little; a click changes the store, and the
 * components that select the changed value render again. `openCleanup` records the current list,
 * which is where the panel's back button leads.
 */
import { ChevronRight, Trash2 } from "lucide-react";
import { useEffect, useLayoutEffect } from "react";
import { useI18n, useTexts } from "../shell/i18n/language.ts";
import { leadTexts } from "../shell/i18n/texts/leads.ts";
import { Badge } from "../shell/ui/Badge.tsx";
import { Button } from "../shell/ui/Button.tsx";
import { PageHeader } from "../shell/ui/PageHeader.tsx";
import { SegmentedControl } from "../shell/ui/SegmentedControl.tsx";
import { LeadCleanupPanel } from "./cleanup/LeadCleanupPanel.tsx";
import { Line } from "./controls.tsx";
import { LeadCompanyDrawer } from "./drawer/LeadCompanyDrawer.tsx";
import { keepUnsavedDrafts } from "./drawer/unsavedDrafts.ts";
import { enterPage, refresh, showBatches, showCompanies, useLeadPageStore } from "./leadPageStore.ts";
import { CompanyList } from "./list/CompanyList.tsx";
import { LeadBatchList } from "./list/LeadBatchList.tsx";
import { NO_SELECTION } from "./list/selection.ts";
import { LeadOutreachSetupDialog } from "./outreach/LeadOutreachSetupDialog.tsx";
import { batchTitle, formatCount } from "./vocabulary.ts";

/**
 * Taken from the store itself, not through a hook call, so event handlers can write without
 * subscribing a component.
 */
const { setState } = useLeadPageStore;

export default function LeadManagementView() {
  const screen = useLeadPageStore((state) => state.screen);
  const companyId = useLeadPageStore((state) => state.selectedCompanyId);
  // The object's presence opens the dialog; its `single` may be undefined, which stands for the
  // ticked companies instead of one company.
  const outreachSetup = useLeadPageStore((state) => state.outreachSetup);
  // Part of the batch list's key: once there is a first search batch, the list is mounted anew and loads it.
  const isEmpty = useLeadPageStore((state) => state.stats?.batches === 0);
  // A layout effect runs before the browser paints, so what `enterPage` sets at once is in place
  // for the first visible frame.
  useLayoutEffect(enterPage, []);
  useEffect(keepUnsavedDrafts, []);
  // The list's key is 1 only while the figures report 0 batches, and 0 otherwise, also before they
  // are loaded. Going from 0 batches to 1 thus changes the key from 1 to 0, while going from 1 to
  // 2 leaves the list mounted.
  return (
    <div className="relative flex min-h-0 min-w-0 flex-1 flex-col">
      <PageHead />
      {screen === "cleanup" ? (
        <LeadCleanupPanel
          onBack={() => setState(({ screenBeforeCleanup }) => ({ screen: screenBeforeCleanup }))}
          onChanged={refresh}
        />
      ) : (
        <>
          <ListChoice />
          {screen === "batches" ? <LeadBatchList key={+isEmpty} onOpen={showCompanies} /> : <CompanyList />}
        </>
      )}
      {companyId && <LeadCompanyDrawer companyId={companyId} />}
      {outreachSetup && <LeadOutreachSetupDialog single={outreachSetup.single} />}
    </div>
  );
}

function PageHead() {
  const { t } = useI18n();
  const { page } = useTexts(leadTexts);
  const stats = useLeadPageStore((state) => state.stats);
  // Until the figures are loaded a dash is shown, so that a missing number is not mistaken for a
  // real 0.
  return (
    <PageHeader title={t.sidebar.customers}>
      <dl className="flex gap-5">
        {(["companies", "contacts", "following", "due"] as const).map((figure) => (
          <div key={figure} className="flex items-baseline gap-1.5">
            <dt className="text-muted text-note">{page[figure]}</dt>
            <dd className="font-semibold tabular-nums">{stats ? formatCount(stats[figure]) : "—"}</dd>
          </div>
        ))}
      </dl>
    </PageHeader>
  );
}

/** Switches between the two lists. Within an open search batch, it leads back to the list of batches. */
function ListChoice() {
  const { page } = useTexts(leadTexts);
  const screen = useLeadPageStore((state) => state.screen);
  const batch = useLeadPageStore((state) => state.activeBatch);
  // This row is drawn only outside cleanup, so `screen` is one of the lists, and going back cannot
  // lead to cleanup again. Ticks and the open drawer are dropped, as a cleanup may remove the very
  // companies they refer to.
  const openCleanup = () =>
    setState({
      screen: "cleanup",
      screenBeforeCleanup: screen,
      selection: NO_SELECTION,
      selectedCompanyId: undefined,
    });
  // An open batch replaces the switch with a path; of 5 keywords, only the first 3 become badges.
  return (
    <div className="flex h-11 shrink-0 items-start justify-between gap-4 px-5">
      {batch ? (
        <div className="flex h-8.5 min-w-0 items-center gap-1.5">
          <Button variant="ghost" className="-ml-2 px-2" onClick={showBatches}>
            {page.batches}
          </Button>
          <ChevronRight size={14} className="shrink-0 text-faint" />
          <Line text={batchTitle(batch)} className="mr-1 font-medium" />
          {batch.keywords.slice(0, 3).map((keyword) => (
            <Badge key={keyword} className="min-w-0 shrink-[4] max-lg:hidden">
              <Line text={keyword} />
            </Badge>
          ))}
        </div>
      ) : (
        <SegmentedControl
          label={page.lists}
          value={screen}
          options={[
            { value: "batches", label: page.batches },
            { value: "companies", label: page.allCompanies },
          ]}
          onChange={(chosen) => (chosen === "batches" ? showBatches() : showCompanies())}
        />
      )}
      <Button variant="ghost" className="-mr-2 px-2" onClick={openCleanup}>
        <Trash2 size={14} />
        {page.cleanup}
      </Button>
    </div>
  );
}
