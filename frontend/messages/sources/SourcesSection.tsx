import { ChevronDown, ExternalLink, Globe } from "lucide-react";
import { useState } from "react";
import { classNames } from "../../shell/classNames.ts";
import { openUrl } from "../../shell/desktopBridge/shell.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import type { SearchResult } from "./searchResults.ts";

/** The web pages behind an answer, folded until the user wants them. */
export function SourcesSection({ results }: { results: readonly SearchResult[] }) {
  const { t } = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  if (results.length === 0) return null;
  return (
    <section className="sources">
      <button
        type="button"
        className="sources-header"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <Globe size={14} />
        {t.chat.sources} {results.length}
        <ChevronDown size={14} className={classNames("transition-transform", isOpen && "rotate-180")} />
      </button>
      {isOpen && (
        <ol className="sources-list">
          {results.map((result, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two sources may have the same address
            <li key={place}>
              <SourceCard result={result} index={place + 1} />
            </li>
          ))}
        </ol>
      )}
    </section>
  );
}

function SourceCard({ result, index }: { result: SearchResult; index: number }) {
  const { t } = useI18n();
  const { title, url, source } = result;
  return (
    <button
      type="button"
      data-source-index={index}
      title={url}
      className="source-card group"
      onClick={() => openUrl(url).catch((error) => showFailure(t.chat.openFailed, error))}
    >
      <span className="w-5 shrink-0 text-right text-muted tabular-nums">{index}</span>
      <span className="source-tile">{[...(source || title || "?")][0]?.toUpperCase()}</span>
      <span className="min-w-0 flex-1 truncate text-left">{title || url}</span>
      <span className="hidden shrink-0 text-muted sm:block">{source}</span>
      <ExternalLink size={14} className="shrink-0 text-muted opacity-0 group-hover:opacity-100" />
    </button>
  );
}
