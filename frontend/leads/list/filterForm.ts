import type { CompanyQuery } from "../../../shared/leads/companies.ts";

export const TIME_PRESETS = ["all", "today", "7d", "30d", "custom"] as const;
export const PRESENCE_FILTERS = ["hasWebsite", "hasEmail", "hasPhone", "hasSocial"] as const;
export const FOLLOWUP_STATES = ["any", "never", "done", "due"] as const;

/** The values of the filter bar while no filter is set. */
export const NO_FILTER = {
  query: "",
  status: "",
  source: "",
  country: "",
  preset: "all" as (typeof TIME_PRESETS)[number],
  /** The first day of a custom period, such as "2026-03-01"; `to` is the last. */
  from: "",
  to: "",
  hasWebsite: false,
  hasEmail: false,
  hasPhone: false,
  hasSocial: false,
  minContacts: 0,
  followup: "any" as (typeof FOLLOWUP_STATES)[number],
};

export type FilterForm = typeof NO_FILTER;

/**
 * Leaves out the filters that are not set: in a bulk action, `hasEmail: false` would ask for companies without an email
 * address.
 */
export function companyQueryOf({ preset, from, to, ...rest }: FilterForm): CompanyQuery {
  const given = Object.entries(rest).filter(([name, value]) => value !== NO_FILTER[name as keyof FilterForm]);
  return { ...Object.fromEntries(given), ...presetRange(preset, from, to) };
}

/** The period that a preset stands for, in whole days of the user's time zone. */
export function presetRange(preset: string, from: string, to: string, now = Date.now()) {
  if (preset === "all") return {};
  if (preset === "custom") {
    return {
      ...(from && { searchedFrom: new Date(`${from}T00:00`).getTime() }),
      ...(to && { searchedTo: new Date(`${to}T23:59:59.999`).getTime() }),
    };
  }
  const first = new Date(now);
  first.setDate(first.getDate() - ({ "7d": 6, "30d": 29 }[preset] ?? 0));
  return { searchedFrom: first.setHours(0, 0, 0, 0), searchedTo: new Date(now).setHours(23, 59, 59, 999) };
}
