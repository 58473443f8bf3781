/*
 * Searches the selected knowledge base and lists the passages found. The text being typed is
 * local, while the store holds the submitted query, the hits, the progress and the error. Enter,
 * the button and the retry after a failure all go through the same `search`, and `Results` follows
 * the store.
 */
import { FileText, LoaderCircle, Search } from "lucide-react";
import { useState } from "react";
import { useTexts } from "../../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../../shell/i18n/texts/cloudKnowledge.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { Input } from "../../shell/ui/Input.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { useKnowledgeBaseStore } from "../store/knowledgeBaseStore.ts";

export function SearchResultsPanel() {
  const texts = useTexts(cloudKnowledgeTexts).search;
  const isSearching = useKnowledgeBaseStore(({ searchLoading }) => searchLoading);
  // Read once, when the panel appears, so the last query is back in the field after a visit to the
  // documents. Later changes in the store don't overwrite what the user types.
  const [query, setQuery] = useState(() => useKnowledgeBaseStore.getState().searchQuery);
  // Uses the text of the latest render, so a retry sends what the field holds now, even if it was
  // edited after the failure.
  const search = () => void useKnowledgeBaseStore.getState().searchKb(query);
  return (
    <>
      <div className="flex shrink-0 gap-2 px-4 pb-3">
        <Input
          type="search"
          autoFocus
          aria-label={texts.placeholder}
          placeholder={texts.placeholder}
          value={query}
          onChange={({ target }) => setQuery(target.value)}
          onKeyDown={({ key, nativeEvent }) => {
            // With an input method, as for Chinese, Enter also confirms the characters being
            // composed, and that must not start a search.
            if (key === "Enter" && !nativeEvent.isComposing) search();
          }}
        />
        <Button className="h-9 min-w-20" aria-label={texts.retrieve} disabled={isSearching} onClick={search}>
          {isSearching ? <LoaderCircle size={15} className="animate-spin" /> : texts.retrieve}
        </Button>
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
      <div tabIndex={0} className="overlay-scroll min-h-0 flex-1 px-4 pb-4 -outline-offset-2">
        <Results onRetry={search} />
      </div>
    </>
  );
}

function Results({ onRetry }: { onRetry: () => void }) {
  const texts = useTexts(cloudKnowledgeTexts).search;
  const hits = useKnowledgeBaseStore(({ searchResults }) => searchResults);
  const isSearching = useKnowledgeBaseStore(({ searchLoading }) => searchLoading);
  const error = useKnowledgeBaseStore(({ searchError }) => searchError);
  // Tells a search without hits from no search at all, since both leave the list empty.
  const hasSearched = useKnowledgeBaseStore(({ searchQuery }) => searchQuery !== "");
  // Checked first, so the hits or the error of the previous search are hidden while a new one
  // runs.
  if (isSearching) return <LoadingState />;
  if (error !== undefined) return <ErrorState title={texts.failed} detail={error} onRetry={onRetry} />;
  if (hits.length === 0) {
    return hasSearched ? (
      <EmptyState icon={<FileText size={24} />} title={texts.empty} />
    ) : (
      <EmptyState icon={<Search size={24} />} title={texts.prompt} />
    );
  }
  // Keeps the order of the store; nothing is sorted or merged here.
  return (
    <ol className="space-y-2.5">
      {hits.map(({ DocId, Title, Content }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: one document can be found several times, and the list is replaced whole
        <li key={`${DocId} ${index}`} className="rounded-card border border-border bg-card px-4 py-3">
          <p className="flex items-center gap-2 font-medium text-list">
            <FileText size={14} className="shrink-0 text-muted" />
            <span title={Title} className="truncate">
              {Title}
            </span>
          </p>
          <p className="wrap-anywhere mt-1.5 select-text whitespace-pre-wrap text-list text-secondary leading-relaxed">
            {Content}
          </p>
        </li>
      ))}
    </ol>
  );
}
