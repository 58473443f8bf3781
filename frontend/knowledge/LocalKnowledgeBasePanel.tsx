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
import { DocumentsView } from "./documents/DocumentsView.tsx";
import { issueCountOf } from "./health/findings.ts";
import { HealthPanel } from "./health/HealthPanel.tsx";
import { KnowledgeDialog, type KnowledgeDialogKind } from "./KnowledgeDialog.tsx";
import { useKnowledgeNavigationStore } from "./knowledgeNavigation.ts";
import { type KnowledgeTab, refreshKnowledge, showTab, useKnowledgeStore } from "./knowledgeStore.ts";
import { categoryPaths } from "./listing.ts";

const loadGraphView = () => import("./graph/KnowledgeGraphView.tsx");

/** Reads the knowledge base when the page is shown, and again for each link that leads into it. */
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

  if (failure !== undefined) {
    return (
      <ErrorState
        title={texts.loadFailed}
        detail={failure}
        onRetry={() => refreshKnowledge()}
        className="flex-1"
      />
    );
  }
  if (!listing) return <LoadingState className="p-8" />;
  return (
    <Tabs.Root
      value={tab}
      onValueChange={(next) => showTab(next as KnowledgeTab)}
      className="@container flex min-h-0 flex-1 flex-col"
    >
      <header className="flex h-11 shrink-0 items-center gap-2 border-border border-b px-5">
        <h1 className="mr-4 @max-3xl:sr-only shrink-0 font-semibold text-h2">
          {productEdition.navigation.knowledgeBase}
        </h1>
        <Tabs.List aria-label={texts.views} className="mr-auto flex gap-5 self-stretch">
          <TabButton tab="docs" icon={FileText} label={texts.tabDocs} count={listing.stats.pages} />
          <TabButton tab="graph" icon={Waypoints} label={texts.tabGraph} />
          <TabButton
            tab="health"
            icon={HeartPulse}
            label={texts.tabHealth}
            count={lint && issueCountOf(lint)}
          />
        </Tabs.List>
        <Button variant="outline" size="sm" onClick={() => setDialog("category")}>
          <FolderPlus size={14} />
          <span className="@max-2xl:sr-only">{texts.dialogNewCategory}</span>
        </Button>
        <Button size="sm" onClick={() => setDialog("document")}>
          <PenLine size={14} />
          <span className="@max-2xl:sr-only">{texts.dialogNewNote}</span>
        </Button>
      </header>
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
    <Tabs.Trigger
      value={tab}
      className="-mb-px flex items-center gap-1.5 whitespace-nowrap border-transparent border-y-2 text-list text-secondary transition-colors duration-120 hover:text-primary aria-selected:border-b-accent aria-selected:text-primary"
    >
      <Icon size={15} />
      {label}
      {!!count && <span className="text-muted text-note tabular-nums">{count.toLocaleString()}</span>}
    </Tabs.Trigger>
  );
}
