import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../../shell/i18n/texts/knowledgeBase.ts";
import { EmptyState } from "../../shell/ui/EmptyState.tsx";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { openDocument, setQuery, useKnowledgeStore } from "../knowledgeStore.ts";
import { Spinner } from "../Spinner.tsx";
import { KnowledgeChatButton } from "./KnowledgeChatButton.tsx";

/** The pages in whose text the host has found the search words. */
export function SearchResults() {
  const texts = useTexts(knowledgeBaseTexts).local;
  const { value: hits, failure } = useKnowledgeStore((state) => state.hits);
  const activePath = useKnowledgeStore((state) => state.activePath);
  if (failure !== undefined) {
    const searchAgain = () => setQuery(useKnowledgeStore.getState().query);
    return <ErrorState title={texts.searchFailed} detail={failure} onRetry={searchAgain} />;
  }
  if (!hits) return <Spinner label={texts.searchContent} className="py-10" />;
  if (hits.length === 0) return <EmptyState title={texts.noSearchResults} />;
  return (
    <section aria-label={texts.searchResults} className="flex min-h-0 flex-1 flex-col">
      <h2 className="px-4 py-1 text-muted text-note">{texts.searchResults}</h2>
      <ul className="overlay-scroll space-y-0.5 px-2 pb-2">
        {hits.map(({ path, title, summary, snippet }) => (
          <li key={path} className="group relative">
            <button
              type="button"
              aria-current={path === activePath}
              className={classNames(
                "block w-full rounded-row px-2 py-1.5 text-left -outline-offset-2",
                path === activePath ? "bg-accent-soft text-accent" : "group-hover:bg-hover",
              )}
              onClick={() => openDocument(path)}
            >
              <span className="block truncate font-medium text-list">{title}</span>
              <span className="wrap-anywhere line-clamp-2 text-note text-secondary">
                {summary || snippet}
              </span>
            </button>
            <KnowledgeChatButton kind="document" path={path} title={title} />
          </li>
        ))}
      </ul>
    </section>
  );
}
