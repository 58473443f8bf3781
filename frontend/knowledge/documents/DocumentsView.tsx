import { BookOpen, History } from "lucide-react";
import { foldText } from "../../../shared/foldText.ts";
import { ACTIVITY_LOG, type KnowledgeTreeListing, ROOT_INDEX } from "../../../shared/knowledge/records.ts";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../../shell/i18n/texts/knowledgeBase.ts";
import { SearchField } from "../../shell/ui/SearchField.tsx";
import { openDocument, setQuery, useKnowledgeStore } from "../knowledgeStore.ts";
import { isEmpty } from "../listing.ts";
import { EmptyKnowledgeBase } from "./EmptyKnowledgeBase.tsx";
import { Reader } from "./Reader.tsx";
import { SearchResults } from "./SearchResults.tsx";
import { Tree } from "./Tree.tsx";

export function DocumentsView({ listing }: { listing: KnowledgeTreeListing }) {
  const filter = useKnowledgeStore(({ query }) => foldText(query.trim()));
  if (isEmpty(listing)) return <EmptyKnowledgeBase waiting={listing.pendingPaths.length} />;
  return (
    <div className="flex min-h-0 flex-1">
      <div className="flex w-70 max-w-2/5 shrink-0 flex-col gap-2 border-border border-r bg-sunken pt-3">
        <SearchBox />
        {!filter && <KnowledgeQuickLinks listing={listing} />}
        <Tree listing={listing} filter={filter} />
        {filter && <SearchResults />}
      </div>
      <Reader listing={listing} />
    </div>
  );
}

function SearchBox() {
  const texts = useTexts(knowledgeBaseTexts).local;
  const query = useKnowledgeStore((state) => state.query);
  return <SearchField label={texts.searchPlaceholder} className="mx-3" value={query} onChange={setQuery} />;
}

function KnowledgeQuickLinks({ listing }: { listing: KnowledgeTreeListing }) {
  const texts = useTexts(knowledgeBaseTexts).local;
  const activePath = useKnowledgeStore((state) => state.activePath);
  const links = [
    { path: ROOT_INDEX, Icon: BookOpen, label: texts.indexShortcut },
    { path: ACTIVITY_LOG, Icon: History, label: texts.logShortcut },
  ].filter(({ path }) => listing.rootFiles.some(({ name }) => name === path));
  if (links.length === 0) return null;
  return (
    <div className="mx-3 flex gap-1">
      {links.map(({ path, Icon, label }) => (
        <button
          key={path}
          type="button"
          aria-current={path === activePath}
          className={classNames(
            "flex h-7.5 flex-1 items-center justify-center gap-1.5 rounded-row text-list",
            path === activePath ? "bg-accent-soft text-accent" : "text-secondary hover:bg-hover",
          )}
          onClick={() => openDocument(path)}
        >
          <Icon size={14} />
          {label}
        </button>
      ))}
    </div>
  );
}
