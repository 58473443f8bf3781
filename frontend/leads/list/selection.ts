import type { CompanyChoice, CompanyQuery } from "../../../shared/leads/companies.ts";

/** The ticked companies, or all results of the filter less the unticked ones, most of which were never loaded. */
export interface Selection {
  allResultsSelected: boolean;
  /** Those ticked; with all results selected, those unticked. */
  ids: ReadonlySet<string>;
}

export const NO_SELECTION: Selection = { allResultsSelected: false, ids: new Set() };
export const ALL_RESULTS: Selection = { allResultsSelected: true, ids: new Set() };

export function isTicked({ allResultsSelected, ids }: Selection, id: string): boolean {
  return ids.has(id) !== allResultsSelected;
}

export function withTick(selection: Selection, id: string, checked: boolean): Selection {
  const ids = new Set(selection.ids);
  if (checked === selection.allResultsSelected) ids.delete(id);
  else ids.add(id);
  return { ...selection, ids };
}

export function countOf({ allResultsSelected, ids }: Selection, total: number): number {
  return allResultsSelected ? total - ids.size : ids.size;
}

export function choiceOf({ allResultsSelected, ids }: Selection, companyQuery: CompanyQuery): CompanyChoice {
  return allResultsSelected ? { companyQuery, excludedCompanyIds: [...ids] } : { companyIds: [...ids] };
}
