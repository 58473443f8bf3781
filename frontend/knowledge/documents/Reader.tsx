import { useMemo } from "react";
import { pathsByTitle, withWikiLinks } from "../../../shared/knowledge/pageLinks.ts";
import {
  isListedSystemFile,
  type KnowledgeDocumentPreview,
  type KnowledgeTreeListing,
} from "../../../shared/knowledge/records.ts";
import { MarkdownRenderer } from "../../messages/markdown/MarkdownRenderer.tsx";
import { getLocale, useTexts } from "../../shell/i18n/language.ts";
import { knowledgeBaseTexts } from "../../shell/i18n/texts/knowledgeBase.ts";
import { ErrorState } from "../../shell/ui/ErrorState.tsx";
import { LoadingState } from "../../shell/ui/LoadingState.tsx";
import { followLink, openDocument, useKnowledgeStore } from "../knowledgeStore.ts";
import { isMaterial, listedPages } from "../listing.ts";
import { stripDuplicateTitle, withLocalTimes } from "./readerText.ts";
import { inUsersLanguage } from "./systemFileWords.ts";

export function Reader({ listing }: { listing: KnowledgeTreeListing }) {
  const texts = useTexts(knowledgeBaseTexts).local;
  const { value: document, failure } = useKnowledgeStore((state) => state.document);
  const activePath = useKnowledgeStore((state) => state.activePath ?? "");
  if (failure !== undefined) {
    return (
      <ErrorState
        title={texts.readFailed}
        detail={failure}
        onRetry={() => openDocument(activePath)}
        className="flex-1"
      />
    );
  }
  if (!document) return <LoadingState className="flex-1 p-8" />;
  // The key mounts each page anew, so that it begins at its top and not where the last one was scrolled to.
  return <Page key={document.path} document={document} listing={listing} />;
}

function Page({ document, listing }: { document: KnowledgeDocumentPreview; listing: KnowledgeTreeListing }) {
  const { path, title, content } = document;
  const locale = getLocale();
  const heading = isListedSystemFile(path) ? inUsersLanguage(title, locale) : title;
  const text = useMemo(() => {
    const linked = withWikiLinks(
      stripDuplicateTitle(content, title),
      path,
      pathsByTitle(listedPages(listing)),
    );
    return isListedSystemFile(path) ? inUsersLanguage(withLocalTimes(linked), locale) : linked;
  }, [path, title, content, listing, locale]);
  const texts = useTexts(knowledgeBaseTexts).local;
  const place = isMaterial(path) ? texts.material : path.split("/").slice(0, -1).join(" / ");
  return (
    <article
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll a long page
      tabIndex={0}
      aria-label={heading}
      className="overlay-scroll min-w-0 flex-1 px-8 pt-7 pb-16 -outline-offset-2"
    >
      <div className="mx-auto max-w-190">
        {place && <p className="mb-1 text-muted text-note">{place}</p>}
        <h2 className="wrap-anywhere mb-5 select-text font-semibold text-welcome">{heading}</h2>
        <MarkdownRenderer content={text} onDocumentLinkClick={followLink} />
      </div>
    </article>
  );
}
