import type { PageRequest } from "./paging.ts";

export type SearchStatus = "running" | "completed" | "failed";

export interface LeadSearchTaskQuery extends PageRequest {
  /** Occurs in the title, the request or the keywords, or is the batch's id. */
  query?: string;
  source?: string;
  toolName?: string;
  region?: string;
  startedFrom?: number;
  startedTo?: number;
}

/** A search batch: what the data tools found for one request of the user. Each call of a tool is a run. */
export interface LeadSearchTask {
  id: string;
  title: string;
  userRequest: string | null;
  keyword: string | null;
  keywords: string[];
  region: string | null;
  countryCode: string | null;
  latitude: number | null;
  longitude: number | null;
  conversationId: string | null;
  messageId: string | null;
  loopId: string | null;
  status: SearchStatus;
  runCount: number;
  companyCount: number;
  contactCount: number;
  tradeCount: number;
  /** Companies that were not known before this batch. */
  newCompanyCount: number;
  /** Companies with an e-mail address or a phone number. */
  contactableCompanyCount: number;
  sources: string[];
  tools: string[];
  startedAt: number;
  completedAt: number | null;
}
