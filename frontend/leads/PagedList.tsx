/*
 * Turns the answer of a paged request into one of four views: failure, loading, empty, or the
 * items with a button for the next page. The caller supplies the drawing of the items and of the
 * empty case.
 */
import type { ReactNode } from "react";
import { useTexts } from "../shell/i18n/language.ts";
import { leadTexts } from "../shell/i18n/texts/leads.ts";
import { Button } from "../shell/ui/Button.tsx";
import { ErrorState } from "../shell/ui/ErrorState.tsx";
import { LoadingState } from "../shell/ui/LoadingState.tsx";
import { FailureLine } from "./controls.tsx";
import type { PagedAnswer } from "./useAnswer.ts";

interface PagedListProps<Item> {
  list: PagedAnswer<Item>;
  empty: ReactNode;
  children: (items: Item[]) => ReactNode;
}

/** A list that is loaded page by page, with what is shown while it loads, when it is empty, and when loading fails. */
export function PagedList<Item>({ list, empty, children }: PagedListProps<Item>) {
  const { common } = useTexts(leadTexts);
  const { value, error, isLoading, reload, loadMore } = list;
  // An error fills the page only when there are no items to keep. If 40 items are there along with
  // an error, they stay, and the message appears below them.
  if (error && !value?.items.length)
    return <ErrorState title={common.loadFailed} detail={error} fillsPage onRetry={reload} />;
  if (!value) return <LoadingState className="p-5" />;
  if (value.items.length === 0) return empty;
  return (
    <>
      {children(value.items)}
      <FailureLine message={error} className="m-3" />
      {value.nextCursor && (
        <Button
          variant="outline"
          size="sm"
          className="mx-auto my-3 flex"
          disabled={isLoading}
          onClick={loadMore}
        >
          {common.loadMore}
        </Button>
      )}
    </>
  );
}
