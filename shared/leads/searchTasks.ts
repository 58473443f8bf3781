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

export interface MadeTitle {
  /** The region and the keyword, as far as they are known. */
  parts: string[];
  /** The channel of its first source. */
  source: string | null;
}

/** A search batch: what the data tools found for one request of the user. Each call of a tool is a run. */
export interface LeadSearchTask {
  id: string;
  title: string;
  /** Where the title is not the user's words, what it says, for another language. */
  madeTitle: MadeTitle | null;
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
