import { FileText, FolderPlus, HeartPulse, type LucideIcon, PenLine, Waypoints } from "lucide-react";
import { Tabs } from "radix-ui";
import { useEffect, useState } from "react";
import { FeatureView } from "../shell/features/FeatureView.tsx";
import { useTexts } from "../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../shell/i18n/texts/knowledgeBase.ts";
import { productEdition } from "../shell/productEdition.ts";
import { Button } from "../shell/ui/Button.tsx";
import { ErrorState } from "../shell/ui/ErrorState.tsx";
import { LoadingState } from "../shell/ui/LoadingState.tsx";
import { PageHeader } from "../shell/ui/PageHeader.tsx";
import { underlinedTab } from "../shell/ui/tabLooks.ts";
import { DocumentsView } from "./documents/DocumentsView.tsx";
import { ImportButton } from "./documents/ImportButton.tsx";
import { issueCountOf } from "./health/findings.ts";
import { HealthPanel } from "./health/HealthPanel.tsx";
import { KnowledgeDialog, type KnowledgeDialogKind } from "./KnowledgeDialog.tsx";
import { useKnowledgeNavigationStore } from "./knowledgeNavigation.ts";
import { type KnowledgeTab, refreshKnowledge, showTab, useKnowledgeStore } from "./knowledgeStore.ts";
import { categoryPaths, isEmpty } from "./listing.ts";

const loadGraphView = () => import("./graph/KnowledgeGraphView.tsx");

/** Loads the knowledge base when this page is shown, and again when a link elsewhere asks for one of its documents. */
function useFreshKnowledge(): void {
  useEffect(() => {
    const takeUp = () => {
      const { pendingPath, clear } = useKnowledgeNavigationStore.getState();
      clear();
      void refreshKnowledge(pendingPath ?? undefined);
    };
    takeUp();
    return useKnowledgeNavigationStore.subscribe(({ pendingPath }) => pendingPath && takeUp());
  }, []);
}

export default function LocalKnowledgeBasePanel() {
  const texts = useTexts(knowledgeBaseTexts).local;
  const tab = useKnowledgeStore((state) => state.tab);
  const { value: listing, failure } = useKnowledgeStore((state) => state.listing);
  const lint = useKnowledgeStore((state) => state.lint.value);
  const [dialog, setDialog] = useState<KnowledgeDialogKind>();
  useFreshKnowledge();

  const title = productEdition.navigation.knowledgeBase;
  if (!listing || failure !== undefined) {
    return (
      <>
        <PageHeader title={title} />
        {failure === undefined ? (
          <LoadingState className="px-5" />
        ) : (
          <ErrorState
            title={texts.loadFailed}
            detail={failure}
            fillsPage
            onRetry={() => refreshKnowledge()}
          />
        )}
      </>
    );
  }
  return (
    <Tabs.Root
      value={tab}
      onValueChange={(next) => showTab(next as KnowledgeTab)}
      className="flex min-h-0 flex-1 flex-col"
    >
      <PageHeader title={title}>
        {!isEmpty(listing) && <ImportButton variant="outline" />}
        <Button variant="outline" onClick={() => setDialog("category")}>
          <FolderPlus size={15} />
          {texts.dialogNewCategory}
        </Button>
        <Button onClick={() => setDialog("document")}>
          <PenLine size={15} />
          {texts.dialogNewNote}
        </Button>
      </PageHeader>
      <Tabs.List aria-label={texts.views} className="-mt-2 flex shrink-0 gap-5 border-border border-b px-5">
        <TabButton tab="docs" icon={FileText} label={texts.tabDocs} count={listing.stats.pages} />
        <TabButton tab="graph" icon={Waypoints} label={texts.tabGraph} />
        <TabButton
          tab="health"
          icon={HeartPulse}
          label={texts.tabHealth}
          // Until the first health check, counts only the imported documents that still wait to be worked into pages.
          count={lint ? issueCountOf(lint) : listing.pendingPaths.length}
        />
      </Tabs.List>
      <Tabs.Content value={tab} tabIndex={-1} className="flex min-h-0 flex-1 flex-col outline-none">
        {tab === "docs" && <DocumentsView listing={listing} />}
        {tab === "graph" && <FeatureView load={loadGraphView} />}
        {tab === "health" && <HealthPanel />}
      </Tabs.Content>
      {dialog && (
        <KnowledgeDialog
          kind={dialog}
          categories={categoryPaths(listing)}
          onClose={() => setDialog(undefined)}
        />
      )}
    </Tabs.Root>
  );
}

interface TabButtonProps {
  tab: KnowledgeTab;
  icon: LucideIcon;
  label: string;
  count?: number;
}

function TabButton({ tab, icon: Icon, label, count }: TabButtonProps) {
  return (
    <Tabs.Trigger value={tab} className={underlinedTab}>
      <Icon size={15} />
      {label}
      {!!count && <span className="text-muted text-note tabular-nums">{count.toLocaleString()}</span>}
    </Tabs.Trigger>
  );
}
