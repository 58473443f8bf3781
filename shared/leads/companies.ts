// Ids are public ids, and times are milliseconds since the epoch, in all records of this folder.
import type { LifecycleStatus } from "./lifecycle.ts";
import type { PageRequest } from "./paging.ts";

/** Which companies to show or to act on. A blank text, or a number that is not above 0, narrows nothing. */
export interface CompanyQuery extends PageRequest {
  /** Words that all occur in the name, the domain or a way of contact. */
  query?: string;
  status?: string;
  /** A country's code or name, or "unknown". */
  country?: string;
  source?: string;
  toolName?: string;
  /** The search batch that found the company. */
  taskId?: string;
  runId?: string;
  selectionId?: string;
  /** A text in the keywords of a search batch that found the company. */
  keyword?: string;
  /** A text in the company's location, or in the region or request of a search batch that found it. */
  region?: string;
  /** A search that found the company began between these two times. */
  searchedFrom?: number;
  searchedTo?: number;
  hasWebsite?: boolean;
  hasEmail?: boolean;
  hasPhone?: boolean;
  hasSocial?: boolean;
  minContacts?: number;
  /** Whether somebody has followed up on the company: "never", "done", or "due" when it is time for it. */
  followup?: string;
}

export interface CompanyListItem {
  id: string;
  name: string;
  countryCode: string | null;
  city: string | null;
  websiteUrl: string | null;
  primaryDomain: string | null;
  industry: string | null;
  address: string | null;
  province: string | null;
  latitude: number | null;
  longitude: number | null;
  categories: string | null;
  rating: number | null;
  reviewCount: number | null;
  mapPlaceId: string | null;
  mapUrl: string | null;
  logoUrl: string | null;
  openingHours: unknown;
  lifecycleStatus: LifecycleStatus;
  contactCount: number;
  /** This count and the next two include the addresses and numbers of the company's contacts. */
  emailCount: number;
  phoneCount: number;
  socialCount: number;
  /** Contacts with an e-mail address or a phone number. */
  contactableCount: number;
  sourceCount: number;
  followupCount: number;
  lastFollowupAt: number | null;
  nextFollowupAt: number | null;
  lastDiscoveredAt: number;
  updatedAt: number;
  sources: string[];
  /** The source that found the company first. */
  primarySource: string | null;
  email: string | null;
  phone: string | null;
  linkedin: string | null;
  lastTaskId: string | null;
  lastRunId: string | null;
  lastSearchKeyword: string | null;
  lastSearchRegion: string | null;
  lastSearchedAt: number | null;
}

/** Changes only the fields that have a member here. An empty value clears its field. */
export interface CompanyPatch {
  lifecycleStatus?: string;
  name?: string | null;
  industry?: string | null;
  countryCode?: string | null;
  nextFollowupAt?: number | string | null;
}

export interface LeadFollowupInput {
  companyId: string;
  contactId?: string;
  activityType: string;
  direction?: string;
  result?: string;
  summary: string;
  nextAction?: string;
  occurredAt?: number;
  nextFollowupAt?: number;
}

/** The companies of a bulk action: those ticked, or all results of a filter less those unticked. */
export interface CompanyChoice {
  companyIds?: string[];
  companyQuery?: CompanyQuery;
  excludedCompanyIds?: string[];
  /** How many results the user saw as chosen. If the filter finds another number by now, nothing is done. */
  expectedCount?: number;
}

export interface LeadSelectionInput extends CompanyChoice {
  /** The search batch in which the companies were chosen. */
  taskId?: string;
  title?: string;
}

export interface LeadSelection {
  id: string;
  title: string | null;
  taskId: string | null;
  count: number;
  createdAt: number;
}
