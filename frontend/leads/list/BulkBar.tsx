import { X } from "lucide-react";
import { useTexts } from "../../shell/i18n/language.ts";
import { leadTexts } from "../../shell/i18n/texts/leads.ts";
import { Button } from "../../shell/ui/Button.tsx";
import { IconButton } from "../../shell/ui/IconButton.tsx";
import { NativeSelect } from "../../shell/ui/NativeSelect.tsx";
import {
  cleanupSelected,
  createSelectionAndEnrich,
  openOutreachSetup,
  updateSelectedStatus,
} from "../companyActions.ts";
import { openByKey } from "../controls.tsx";
import { setSelection, useLeadPageStore } from "../leadPageStore.ts";
import { leadStatusOptions, withCount } from "../vocabulary.ts";
import { ALL_RESULTS, countOf, NO_SELECTION } from "./selection.ts";

/** The bar with the bulk actions. It floats over the bottom of the table while anything is ticked. */
export function BulkBar() {
  const { page, common } = useTexts(leadTexts);
  const total = useLeadPageStore((state) => state.total);
  const count = useLeadPageStore((state) => countOf(state.selection, state.total));
  const loading = useLeadPageStore((state) => state.loading);
  // Hide the bar while the drawer shows a company, because the drawer would cover a part of it.
  const isCovered = useLeadPageStore((state) => state.selectedCompanyId !== undefined);
  if (count <= 0 || isCovered) return null;
  const counted = withCount(page.selectedCount, count);
  return (
    <fieldset
      aria-label={counted}
      disabled={loading}
      className="absolute inset-x-3 bottom-4 z-10 mx-auto flex w-fit flex-wrap items-center justify-center gap-x-3 gap-y-1 rounded-sheet border border-border bg-card p-2 shadow-menu"
    >
      <span className="flex items-center gap-1">
        <IconButton label={page.clearSelection} size="icon-xs" onClick={() => setSelection(NO_SELECTION)}>
          <X size={15} />
        </IconButton>
        <span className="font-medium text-list tabular-nums">{counted}</span>
        {count < total && (
          <Button
            variant="ghost"
            className="px-2 font-normal text-accent"
            onClick={() => setSelection(ALL_RESULTS)}
          >
            {withCount(page.selectAllResults, total)}
          </Button>
        )}
      </span>
      <span className="flex gap-2">
        <NativeSelect
          aria-label={page.setStatus}
          value=""
          options={[{ value: "", label: page.setStatus }, ...leadStatusOptions()]}
          onChange={updateSelectedStatus}
          onKeyDown={openByKey}
        />
        <Button variant="outline" onClick={() => createSelectionAndEnrich()}>
          {common.enrich}
        </Button>
        <Button onClick={() => openOutreachSetup()}>{common.develop}</Button>
        <Button variant="ghost" className="px-2 text-danger hover:text-danger" onClick={cleanupSelected}>
          {common.moveToTrash}
        </Button>
      </span>
    </fieldset>
  );
}
