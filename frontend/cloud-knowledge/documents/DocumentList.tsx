/*
 * Shows the selected knowledge base as either its documents or a search, with the open document
 * and the import dialogs on top. The parts share their state through the store: the filter and the
 * pager write the keyword or the page there and then call `fetchDocList`, and the rows are drawn
 * from what it leaves in `docList`. While a loaded row is being processed, a timer repeats that
 * load.
 */
import { BookOpen, FilePlus2, FileText, Globe } from "lucide-react";
import { useEffect, useState } from "react";
import { FeatureView } from "../../shell/features/FeatureView.tsx";
import { useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { SubmittedSearchField } from "../../shell/ui/SearchField.tsx";
import { SegmentedControl } from "../../shell/ui/SegmentedControl.tsx";
import { TextUploadDialog } from "../import/TextUploadDialog.tsx";
import { Pager } from "../Pager.tsx";
import { ReloadFailure } from "../ReloadFailure.tsx";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";
import { DocumentDetail } from "./DocumentDetail.tsx";
import { DocumentRow } from "./DocumentRow.tsx";
import { SearchResultsPanel } from "./SearchResultsPanel.tsx";
import { UploadZone } from "./UploadZone.tsx";

/**
 * Counted from the end of one load to the start of the next, so a slow answer doesn't let loads
 * pile up.
 */
const PROCESSING_CHECK_MS = 3000;

/**
 * The dynamic import keeps the dialog's code out of the first load. Being defined outside the
 * component, the function stays the same one from render to render.
 */
const loadUrlParseDialog = () => import("../import/UrlParseDialog.tsx");

/** The selected knowledge base: its documents, and a search in them. */
export function DocumentList() {
  const texts = useTexts(cloudKnowledgeTexts).document;
  const selectedId = useKnowledgeBaseStore(({ selectedKbId }) => selectedKbId);
  const openDocId = useKnowledgeBaseStore(({ selectedDocId }) => selectedDocId);
  const importsWebPage = useKnowledgeBaseStore(({ showUrlParseDialog }) => showUrlParseDialog);
  // Belongs to this component, which has no key of its own here, so the chosen view outlasts a
  // change of knowledge base.
  const [view, setView] = useState<"documents" | "search">("documents");
  const { setShowTextUploadDialog, openUrlParseDialog } = useKnowledgeBaseStore.getState();
  // Has to come after the hooks above, since React needs the same hooks in each render.
  if (!selectedId) {
    return (
      <EmptyState
        icon={<BookOpen size={26} />}
        title={texts.noSelection}
        hint={texts.noSelectionHint}
        fillsPage
      />
    );
  }
  // While a document is open, `inert` keeps focus and clicks away from the controls that it
  // covers. The key `selectedId` builds the view anew for another knowledge base, so a half-typed
  // query isn't carried over. The key on `DocumentDetail` does the same for each document, which
  // lets it remember its own opener.
  return (
    <section className="relative flex min-w-0 flex-1 flex-col overflow-hidden">
      <div inert={openDocId !== undefined} className="flex min-h-0 flex-1 flex-col">
        <header className="flex shrink-0 flex-wrap items-center gap-2 px-4 pt-3 pb-2">
          <SegmentedControl
            label={texts.views}
            value={view}
            options={[
              { value: "documents", label: texts.documents },
              { value: "search", label: texts.search },
            ]}
            onChange={setView}
            className="mr-auto"
          />
          <Button variant="outline" onClick={() => setShowTextUploadDialog(true)}>
            <FilePlus2 size={14} />
            {texts.addText}
          </Button>
          <Button variant="outline" onClick={() => openUrlParseDialog()}>
            <Globe size={14} />
            {texts.addWebPage}
          </Button>
        </header>
        {view === "search" ? <SearchResultsPanel key={selectedId} /> : <Documents key={selectedId} />}
      </div>
      {openDocId && <DocumentDetail key={openDocId} id={openDocId} />}
      <TextUploadDialog />
      {importsWebPage && <FeatureView load={loadUrlParseDialog} quiet />}
    </section>
  );
}

function Documents() {
  const texts = useTexts(cloudKnowledgeTexts).document;
  const keyword = useKnowledgeBaseStore(({ docKeyword }) => docKeyword);
  const page = useKnowledgeBaseStore(({ docPageNum }) => docPageNum);
  const total = useKnowledgeBaseStore(({ docTotal }) => docTotal);
  const { setDocKeyword, setDocPageNum, fetchDocList } = useKnowledgeBaseStore.getState();
  useProcessingWatch();
  // The filter stays visible while it has a keyword, even with a total of 0. Otherwise a keyword
  // without matches would remove the very field in which the user can clear it.
  return (
    <>
      <div className="shrink-0 space-y-3 px-4 pb-2">
        <UploadZone />
        {(total > 0 || keyword) && (
          <SubmittedSearchField
            label={texts.filterPlaceholder}
            value={keyword}
            onSearch={(text) => {
              // The keyword must be in the store before the load starts, because `fetchDocList` is
              // given no arguments. The same goes for the page number below.
              setDocKeyword(text);
              void fetchDocList();
            }}
          />
        )}
      </div>
      <div className="overlay-scroll min-h-0 flex-1 px-2 pb-2">
        <Rows />
      </div>
      <Pager
        page={page}
        total={total}
        onChange={(next) => {
          setDocPageNum(next);
          void fetchDocList();
        }}
      />
    </>
  );
}

function Rows() {
  const texts = useTexts(cloudKnowledgeTexts).document;
  const list = useKnowledgeBaseStore(({ docList }) => docList);
  const isLoading = useKnowledgeBaseStore(({ docLoading }) => docLoading);
  const error = useKnowledgeBaseStore(({ docError }) => docError);
  const keyword = useKnowledgeBaseStore(({ docKeyword }) => docKeyword);
  const { fetchDocList } = useKnowledgeBaseStore.getState();
  // The placeholders are for an empty list. Once there are rows, they stay in place during a
  // reload, so the repeated loads of the watch don't make the list flicker.
  if (list.length === 0) {
    // The order matters: "no match" and "empty" may be claimed only when no load is running and
    // none has failed.
    if (isLoading) return <LoadingState />;
    if (error !== undefined)
      return <ErrorState title={texts.loadFailed} detail={error} onRetry={fetchDocList} />;
    if (keyword) return <EmptyState title={texts.noMatch} />;
    return <EmptyState icon={<FileText size={24} />} title={texts.empty} hint={texts.emptyHint} />;
  }
  return (
    <>
      <ReloadFailure title={texts.loadFailed} detail={error} onRetry={fetchDocList} />
      <ul aria-label={texts.documents}>
        {list.map((document) => (
          <DocumentRow key={document.DocId} document={document} />
        ))}
      </ul>
    </>
  );
}

/** Loads the list every few seconds while a document is processed: the service does not report when it is done. */
function useProcessingWatch(): void {
  const documents = useKnowledgeBaseStore(({ docList }) => docList);
  const isLoading = useKnowledgeBaseStore(({ docLoading }) => docLoading);
  // Looks at the loaded rows, so a document on another page doesn't keep the timer going.
  const isProcessing = documents.some(({ Status }) => Status === "processing");
  useEffect(() => {
    // Each load switches `isLoading` on and off again, and that change arms the next timer, even
    // though `isProcessing` stays true throughout.
    if (!isProcessing || isLoading) return;
    const timer = setTimeout(async () => {
      const { fetchDocList, fetchKbList, fetchKbAccount } = useKnowledgeBaseStore.getState();
      await fetchDocList();
      // Read afresh, because `documents` still belongs to the render that set the timer.
      const { docList } = useKnowledgeBaseStore.getState();
      if (docList.some(({ Status }) => Status === "processing")) return;
      // Nothing is being processed any more, so the counts of the knowledge base and the account's
      // used storage may have changed.
      void fetchKbList();
      void fetchKbAccount();
    }, PROCESSING_CHECK_MS);
    // Also drops the waiting check when another load begins, such as one from the filter, or when
    // the view closes.
    return () => clearTimeout(timer);
  }, [isProcessing, isLoading]);
}
