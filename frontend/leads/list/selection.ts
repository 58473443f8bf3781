import type { CompanyChoice, CompanyQuery } from "../../../shared/leads/companies.ts";

/**
 * What was ticked at one stroke, and the single ticks since. They are kept apart so that a tick does not copy
 * thousands of ids.
 */
export interface Selection {
  /** "all" is every result of the filter, most of which were never loaded. */
  base: ReadonlySet<string> | "all";
  /** The companies that differ from the base: unticked ones in it, ticked ones outside it. */
  flipped: ReadonlySet<string>;
  /** How many more than the base are ticked; below zero when fewer. */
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
