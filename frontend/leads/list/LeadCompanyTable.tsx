import { useVirtualizer } from "@tanstack/react-virtual";
import { memo, useEffect, useRef } from "react";
import { classNames } from "../../shell/classNames.ts";
import { useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { TickBox } from "../controls.tsx";
import { loadCompanies, setSelection, useLeadPageStore } from "../leadPageStore.ts";
import { CompanyRow, ROW_HEIGHT, TABLE_GRID } from "./CompanyRow.tsx";
import { countOf, coversLoaded, isTicked, NO_SELECTION, selectionOf } from "./selection.ts";

const OVERSCAN = 7;
/** The next page is loaded when the last row drawn is this close to the end of the list. */
const ROWS_BEFORE_END = 10;

const rowHeight = () => ROW_HEIGHT;

/** Draws only the rows in view, so that a long list costs no more than a short one. */
export function LeadCompanyTable() {
  const { common } = useTexts(leadTexts);
  const companies = useLeadPageStore((state) => state.companies);
  const selection = useLeadPageStore((state) => state.selection);
  const openId = useLeadPageStore((state) => state.selectedCompanyId);
  const loadedFilters = useLeadPageStore((state) => state.loadedFilters);
  const isStale = useLeadPageStore((state) => state.loading || state.loadedFilters !== state.companyFilters);
  const nextCursor = useLeadPageStore((state) => state.nextCursor);
  const hasFailed = useLeadPageStore((state) => state.error !== "");
  const scroller = useRef<HTMLDivElement>(null);
  const virtualizer = useVirtualizer({
    count: companies.length,
    getScrollElement: () => scroller.current,
    estimateSize: rowHeight,
    overscan: OVERSCAN,
  });
  const rows = virtualizer.getVirtualItems();

  // After a failure the next page is loaded only when the user asks for it. Otherwise the same request would be
  // repeated endlessly.
  const wantsMore = (rows.at(-1)?.index ?? 0) >= companies.length - ROWS_BEFORE_END && !isStale && !hasFailed;
  useEffect(() => {
    if (wantsMore && nextCursor) void loadCompanies(true);
  }, [wantsMore, nextCursor]);
  useEffect(() => {
    if (loadedFilters) scroller.current?.scrollTo({ top: 0 });
  }, [loadedFilters]);

  return (
    <div
      ref={scroller}
      inert={isStale}
      className={classNames(
        "overlay-scroll min-h-0 flex-1 border-border border-t transition-opacity duration-120",
        isStale && "opacity-50",
      )}
    >
      <TableHead />
      <ul
        className="box-content min-w-235"
        style={{ height: virtualizer.getTotalSize() - (rows[0]?.start ?? 0), paddingTop: rows[0]?.start }}
      >
        {rows.map(({ index }) => {
          const company = companies[index];
          return (
            company && (
              <CompanyRow
                key={company.id}
                company={company}
                checked={isTicked(selection, company.id)}
                selected={company.id === openId}
              />
            )
          );
        })}
      </ul>
      {/* Room at the end of the list for the bar of bulk actions, which would otherwise cover the last rows. */}
      <div className="flex h-28 justify-center pt-3">
        {nextCursor && hasFailed && (
          <Button variant="outline" size="sm" onClick={() => loadCompanies(true)}>
            {common.loadMore}
          </Button>
        )}
      </div>
    </div>
  );
}

const TableHead = memo(function TableHead() {
  const { table, batch, filter } = useTexts(leadTexts);
  const count = useLeadPageStore((state) => countOf(state.selection, state.total));
  const isWhole = useLeadPageStore((state) => coversLoaded(state.selection, state.companies.length));
  const tickLoaded = () =>
    setSelection(selectionOf(useLeadPageStore.getState().companies.map(({ id }) => id)));
  return (
    <div className={`${TABLE_GRID} sticky top-0 z-10 h-9 min-w-235 bg-surface text-muted text-note`}>
      <TickBox
        aria-label={table.selectLoaded}
        labelClassName="h-full"
        ref={(box) => {
          if (box) box.indeterminate = count > 0 && !isWhole;
        }}
        checked={isWhole}
        onChange={(checked) => (checked ? tickLoaded() : setSelection(NO_SELECTION))}
      />
      {[
        table.colCompany,
        batch.colRegion,
        table.colContacts,
        batch.colSource,
        filter.status,
        batch.colDiscoveredAt,
      ].map((heading) => (
        <span key={heading}>{heading}</span>
      ))}
    </div>
  );
});
