/*
 * Steps through the pages of a list whose current page belongs to the parent. It turns the row
 * total into a page count and asks for a neighbouring page through a callback, keeping no state
 * itself.
 */
import { ChevronLeft, ChevronRight } from "lucide-react";
import { useTexts } from "../shell/i18n/language.ts";
import { cloudKnowledgeTexts } from "../shell/i18n/texts/cloudKnowledge.ts";
import { IconButton } from "../shell/ui/IconButton.tsx";
import { pageCount } from "./store/knowledgeBaseStore.ts";

interface PagerProps {
  page: number;
  /** The number of rows on all pages. */
  total: number;
  onChange: (page: number) => void;
}

export function Pager({ page, total, onChange }: PagerProps) {
  const texts = useTexts(cloudKnowledgeTexts).list;
  const pages = pageCount(total);
  // A single page needs no controls, so the pager takes up no room. Otherwise the buttons stop at
  // both ends: on page 3 of 3 only the way back is enabled.
  if (pages === 1) return null;
  return (
    <div className="flex shrink-0 items-center justify-center gap-2 py-2 text-note text-secondary tabular-nums">
      <IconButton
        label={texts.previousPage}
        size="icon-xs"
        disabled={page <= 1}
        onClick={() => onChange(page - 1)}
      >
        <ChevronLeft size={15} />
      </IconButton>
      {page} / {pages}
      <IconButton
        label={texts.nextPage}
        size="icon-xs"
        disabled={page >= pages}
        onClick={() => onChange(Math.min(pages, page + 1))}
      >
        <ChevronRight size={15} />
      </IconButton>
    </div>
  );
}
