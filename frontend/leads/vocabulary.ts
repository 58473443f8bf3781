// How the customer page writes statuses, sources, times and places.
import { type DamagedLeadFile, LEAD_FILE_DAMAGED } from "../../shared/api/leads.ts";
import type { CompanyListItem } from "../../shared/leads/companies.ts";
import { LIFECYCLE_STATUSES, type LifecycleStatus } from "../../shared/leads/lifecycle.ts";
import type { LeadSearchTask } from "../../shared/leads/searchTasks.ts";
import { PART_SEPARATOR } from "../../shared/leads/sources.ts";
import { findUsCityAndState } from "../../shared/leads/usAddress.ts";
import { ApiError } from "../shell/api/localApi.ts";
import { formatDate } from "../shell/i18n/formatDate.ts";
import { format, getLocale, getTexts } from "../shell/i18n/language.ts";
import { leadTexts } from "../shell/i18n/texts/leads.ts";
import { failureText } from "../shell/toasts/showFailure.ts";

/**
 * Typed as a `Record` over `LifecycleStatus`, so a new status does not compile until it has a
 * style here.
 */
export const LEAD_STATUS_STYLES: Record<LifecycleStatus, string> = {
  candidate: "bg-hover text-secondary",
  following: "bg-accent-soft text-accent",
  qualified: "bg-[#f1edfd] text-[#5b3fc4] dark:bg-[#2e2850] dark:text-[#bfaeff]",
  quoted: "bg-warning-soft text-warning",
  won: "bg-success-soft text-success",
  lost: "bg-danger-soft text-danger",
};

export const LEAD_SOURCE_VALUES = [
  "map",
  "yellow_page",
  "customs",
  "social",
  "website",
  "decision_maker",
  "shipping",
];

/** The host's error codes for a company that the agent or another window has thrown away or merged. */
const COMPANY_GONE = ["LEAD_NOT_FOUND", "LEAD_NOT_FOUND_OR_UNCHANGED", "LEAD_OUTREACH_DRAFT_NOT_FOUND"];

/**
 * Turns an error into words for the user, from the most specific case to the general one.
 * Companies that are gone and damaged lead files get texts of their own, and anything else goes to
 * `failureText`.
 */
export function leadFailureText(error: unknown): string {
  const code = error instanceof ApiError ? error.code : "";
  if (COMPANY_GONE.includes(code)) return getTexts(leadTexts).common.companyGone;
  if (!(error instanceof ApiError) || code !== LEAD_FILE_DAMAGED) return failureText(error);
  // The cast relies on the check above: only an error with the code `LEAD_FILE_DAMAGED` gets this
  // far, and its details name the file and perhaps a copy.
  const { file, latestCopy } = error.details as DamagedLeadFile;
  const { damaged } = getTexts(leadTexts);
  // The second half depends on whether there is a copy to restore. Without one, the text about
  // starting anew follows.
  return `${format(damaged.file, { file })}${latestCopy ? format(damaged.restore, { copy: latestCopy }) : damaged.startAnew}`;
}

/** The agent may store values for which there is no text. They are shown as they are. */
export function labelOf(group: "status" | "source" | "activity" | "result", value: string): string {
  const labels: Record<string, string> = getTexts(leadTexts)[group];
  // `hasOwn` keeps a stored value such as "constructor" from finding something inherited from
  // `Object.prototype`. An empty text also falls back to the value itself.
  return (Object.hasOwn(labels, value) && labels[value]) || value;
}

export function sourceLabel(channel: string | null | undefined): string {
  // `||` rather than `??`, so an empty channel is labelled "other" just like a missing one.
  return labelOf("source", channel || "other");
}

/**
 * Builds the labels on each call, so they follow the language in use at that moment.
 */
export function leadStatusOptions() {
  return LIFECYCLE_STATUSES.map((value) => ({ value, label: labelOf("status", value) }));
}

export function formatCount(count: number): string {
  return count.toLocaleString(getLocale());
}

export function withCount(template: string, count: number): string {
  return format(template, { count: formatCount(count) });
}

/**
 * Makes a formatter with its own text for a missing time. Null, undefined and 0 count as missing,
 * and so does a number outside the range of `Date`, which would give an invalid date.
 */
function timeFormat(options: Intl.DateTimeFormatOptions, missing: string) {
  return (time: number | null | undefined): string =>
    time && !Number.isNaN(new Date(time).getTime()) ? formatDate(time, options) : missing;
}

/**
 * Shared by the two short formats. `as const` keeps "2-digit" a literal type, which
 * `DateTimeFormatOptions` asks for.
 */
const DAY = { month: "2-digit", day: "2-digit" } as const;
export const formatLeadDate = timeFormat({ year: "numeric", ...DAY }, "—");
export const formatLeadDateTime = timeFormat({ ...DAY, hour: "2-digit", minute: "2-digit" }, "—");
export const formatFullTime = timeFormat({ dateStyle: "medium", timeStyle: "medium" }, "");

/**
 * Leaves out null, undefined and empty parts, so no separator is left dangling: a country without
 * a city gives just the country.
 */
export function joinParts(...parts: (string | null | undefined)[]): string {
  return parts.filter(Boolean).join(PART_SEPARATOR);
}

/** Writes the country code at the end of a region in capitals: "Hamburg · de" becomes "Hamburg · DE". */
export function formatRegion(region: string | null): string | undefined {
  // The lookbehind wants a separator in front of the two letters, so a region that is only "de"
  // stays as it is. Null becomes undefined.
  return region?.replace(/(?<= · )[a-z]{2}$/, (countryCode) => countryCode.toUpperCase());
}

/**
 * A title without `madeTitle` is shown as stored. Otherwise it is put together here from its
 * parts, in the current language, and ends with the source if one is known.
 */
export function batchTitle({ title, madeTitle }: Pick<LeadSearchTask, "title" | "madeTitle">): string {
  if (!madeTitle) return title;
  const { parts, source } = madeTitle;
  const { found, foundBySource } = getTexts(leadTexts).batch;
  return joinParts(...parts, source ? format(foundBySource, { source: sourceLabel(source) }) : found);
}

type Located = Pick<CompanyListItem, "address" | "countryCode" | "city" | "province" | "lastSearchRegion">;

/**
 * Fields stored with the company come first, then what the address reveals, and the region of the
 * last search is the last resort for the city. `primary` is never empty, because a text for an
 * unknown region takes its place.
 */
export function formatCompanyLocation(company: Located): { primary: string; secondary?: string } {
  const inTheUsa = findUsCityAndState(company.address ?? "");
  // A stored country code wins. An address recognized as American supplies "US" only when there is
  // none.
  const code = company.countryCode || (inTheUsa ? "US" : "");
  // Only two-letter codes get capitals. A longer value is probably a name and keeps its spelling.
  const country = code.length === 2 ? code.toUpperCase() : code;
  const city = company.city || inTheUsa?.city || company.lastSearchRegion || "";
  const province = company.province || inTheUsa?.state || "";
  // Ignores case, so that "us" as a city counts as a repetition of the country "US".
  const same = (a: string, b: string) => a.toLowerCase() === b.toLowerCase();
  // Example: country "US" and city "us" give "US" alone. A province that repeats the city or the
  // country is left out of `secondary` in the same way.
  return {
    primary: joinParts(country, same(city, country) ? "" : city) || getTexts(leadTexts).common.noRegion,
    secondary: !province || same(province, city) || same(province, country) ? undefined : province,
  };
}
