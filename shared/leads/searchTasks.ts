import type { PageRequest } from "./paging.ts";

export type SearchStatus = "running" | "completed" | "failed";

export interface LeadSearchTaskQuery extends PageRequest {
  /** A text in the batch's title, request or keywords, or the batch's id. */
  query?: string;
  source?: string;
  toolName?: string;
  region?: string;
  startedFrom?: number;
  startedTo?: number;
}

export interface MadeTitle {
  /** The region and the keyword of the search, as far as they are known. */
  parts: string[];
  /** The source that the batch has searched first, such as "map". */
  source: string | null;
}

/** A search batch: what the data tools found for one request of the user. Each call of a tool is a run. */
export interface LeadSearchTask {
  id: string;
  title: string;
  /** Set when the program has made the title. From these parts a page writes it in the user's language. */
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
