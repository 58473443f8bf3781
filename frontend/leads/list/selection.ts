import type { CompanyChoice, CompanyQuery } from "../../../shared/leads/companies.ts";

/**
 * The ticked companies: those ticked all at once, and the single ticks since. They are kept apart so that one more tick
 * doesn't copy thousands of ids.
 */
export interface Selection {
  /**
   * The companies that were ticked all at once. "all" means every result of the filter, even those that the page has
   * not loaded.
   */
  base: ReadonlySet<string> | "all";
  /**
   * The exceptions to `base`, the companies that were ticked all at once: those unticked since, and those ticked in
   * addition.
   */
  flipped: ReadonlySet<string>;
  /**
   * How many companies single ticks have added to those that were ticked all at once. Negative if they have removed
   * more.
   */
  surplus: number;
}

export const NO_SELECTION = selectionOf([]);
export const ALL_RESULTS: Selection = { ...NO_SELECTION, base: "all" };

export function selectionOf(ids: string[]): Selection {
  return { base: new Set(ids), flipped: new Set(), surplus: 0 };
}

export function isTicked({ base, flipped }: Selection, id: string): boolean {
  return (base === "all" || base.has(id)) !== flipped.has(id);
}

export function withTick(selection: Selection, id: string, checked: boolean): Selection {
  if (isTicked(selection, id) === checked) return selection;
  const flipped = new Set(selection.flipped);
  if (!flipped.delete(id)) flipped.add(id);
  return { base: selection.base, flipped, surplus: selection.surplus + (checked ? 1 : -1) };
}

export function countOf({ base, surplus }: Selection, total: number): number {
  return (base === "all" ? total : base.size) + surplus;
}

export function coversLoaded({ base, surplus }: Selection, loaded: number): boolean {
  return base === "all" ? surplus === 0 : base.size + surplus === loaded;
}

export function choiceOf(selection: Selection, companyQuery: CompanyQuery, total: number): CompanyChoice {
  const { base, flipped } = selection;
  if (base === "all") {
    return { companyQuery, excludedCompanyIds: [...flipped], expectedCount: countOf(selection, total) };
  }
  return { companyIds: [...base, ...flipped].filter((id) => isTicked(selection, id)) };
}
