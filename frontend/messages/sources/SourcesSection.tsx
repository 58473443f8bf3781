import { ChevronDown, ExternalLink, Globe } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { classNames } from "../../shell/classNames.ts";
import { openUrl } from "../../shell/desktopBridge/shell.ts";
import { useI18n } from "../../shell/i18n/language.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import type { SearchResult } from "./searchResults.ts";

interface SourcesSectionProps {
  results: readonly SearchResult[];
  /**
   * The number of the source on which the user has clicked in the answer. Each click makes a new object, so that a
   * second click on the same number takes effect, too.
   */
  highlighted?: { index: number };
}

/** The web pages behind an answer, folded until the user wants them. */
export function SourcesSection({ results, highlighted }: SourcesSectionProps) {
  const { t } = useI18n();
  const [isOpen, setIsOpen] = useState(false);
  useEffect(() => {
    if (highlighted) setIsOpen(true);
  }, [highlighted]);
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
              <SourceCard result={result} index={place + 1} highlighted={highlighted} />
            </li>
          ))}
        </ol>
      )}
    </section>
  );
}

interface SourceCardProps extends Pick<SourcesSectionProps, "highlighted"> {
  result: SearchResult;
  index: number;
}

function SourceCard({ result, index, highlighted }: SourceCardProps) {
  const { t } = useI18n();
  const card = useRef<HTMLButtonElement>(null);
  const isHighlighted = highlighted?.index === index;
  useEffect(() => {
    if (highlighted?.index === index) card.current?.scrollIntoView({ block: "nearest" });
  }, [highlighted, index]);
  const { title, url, source } = result;
  return (
    <button
      type="button"
      ref={card}
      data-source-index={index}
      aria-current={isHighlighted}
      title={url}
      className={classNames("source-card group", isHighlighted && "bg-accent-soft")}
      onClick={() => openUrl(url).catch((error) => showFailure(t.chat.openFailed, error))}
    >
      <span className="w-5 shrink-0 text-right text-muted tabular-nums">{index}</span>
      <span className="source-tile">{[...(source || title || "?")][0]?.toUpperCase()}</span>
      <span className="min-w-0 flex-1 truncate text-left">{title || url}</span>
      <span className="hidden max-w-[35%] shrink-0 truncate text-muted sm:block">{source}</span>
      <ExternalLink size={14} className="shrink-0 text-muted opacity-0 group-hover:opacity-100" />
    </button>
  );
}
