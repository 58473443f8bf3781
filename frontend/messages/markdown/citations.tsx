import { Children, type MouseEvent, type ReactNode, useContext } from "react";
import { MarkdownScope } from "./MarkdownScope.ts";

/** The parentheses make `split` keep the markers, which then stand at the odd places of the result. */
const CITATION_REGEX = /(\[\d{1,2}\])/;

/** The content of a paragraph or list item, with a badge for each "[n]" that names a source. */
export function WithCitations({ children }: { children: ReactNode }) {
  const { searchResults, onCitationClick } = useContext(MarkdownScope);
  if (!searchResults?.length) return children;
  // Only the paragraph's own text gets badges. In a link, in code or in emphasis a marker stays as it is written.
  return Children.map(children, (child) => {
    if (typeof child !== "string") return child;
    return child.split(CITATION_REGEX).map((piece, place) => {
      const index = place % 2 === 1 ? Number(piece.slice(1, -1)) : 0;
      const source = searchResults[index - 1];
      if (!source) return piece;
      const title = source.title || source.url;
      // biome-ignore lint/suspicious/noArrayIndexKey: a text may cite one source twice
      return <CitationBadge key={place} index={index} title={title} onClick={onCitationClick} />;
    });
  });
}

interface CitationBadgeProps {
  index: number;
  title: string;
  onClick: ((index: number) => void) | undefined;
}

function CitationBadge({ index, title, onClick }: CitationBadgeProps) {
  const press = (event: MouseEvent) => {
    event.stopPropagation();
    onClick?.(index);
  };
  return (
    <button
      type="button"
      title={title}
      className="mx-0.5 inline-block h-4 min-w-4 rounded-badge bg-accent-soft px-1 text-center align-[1px] text-[11px] text-accent tabular-nums leading-4 transition-colors duration-120 hover:bg-accent hover:text-on-accent"
      onClick={press}
    >
      {index}
    </button>
  );
}
