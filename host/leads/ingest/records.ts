// The form into which the result of a data tool is converted before it is stored. All texts are already trimmed.
import type { CustomsLocation } from "../rules/CustomsLocationResolver.ts";

/** The tool call and the conversation that a result comes from. */
export interface LeadIngestContext {
  toolName: string;
  /** The input with which the tool was called. */
  query: Record<string, unknown>;
  rawArtifactPath?: string;
  /** Results with the same key form one search batch. A result without a key gets a batch of its own. */
  taskKey?: string;
  conversationId?: string;
  messageId?: string;
  loopId?: string;
  userRequest?: string;
}

export interface LeadIngestBatch {
  companies: LeadCompanyCandidate[];
  contacts: LeadContactCandidate[];
  trades: LeadTradeCandidate[];
  shipping: LeadShippingCandidate[];
  snapshots: LeadAnalysisSnapshot[];
}

export interface SourceRecord {
  /** The record's position in the tool's result. */
  sourceIndex: number;
  /** The record's id at the source. */
  externalId?: string;
  /** The record exactly as it was received. */
  raw: unknown;
}

export interface LeadChannelCandidate {
  /** Where the value lives: "email", "phone", "web", "linkedin", "whatsapp". */
  namespace: string;
  /** What the value is: "email", "mobile", "website", "social", "person_profile", "place_id". */
  kind: string;
  value: string;
  isPrimary: boolean;
  metadata?: Record<string, unknown>;
}

export interface CompanyFacts {
  name: string;
  domain?: string;
  websiteUrl?: string;
  countryCode?: string;
  province?: string;
  city?: string;
  address?: string;
  industry?: string;
  description?: string;
  foundedOn?: string;
  employeeCount?: number;
  logoUrl?: string;
  latitude?: number;
  longitude?: number;
  categories?: string;
  rating?: number;
  reviewCount?: number;
  openingHours?: unknown;
  mapPlaceId?: string;
  mapUrl?: string;
}

export interface LeadCompanyCandidate extends CompanyFacts, SourceRecord {
  channels: LeadChannelCandidate[];
}

export interface ContactFacts {
  fullName: string;
  firstName?: string;
  lastName?: string;
  /** The person's headline or short introduction. */
  occupation?: string;
  position?: string;
  department?: string;
  seniority?: string;
  countryCode?: string;
  location?: string;
  language?: string;
  photoUrl?: string;
  channels: LeadChannelCandidate[];
}

export interface LeadContactCandidate extends ContactFacts, SourceRecord {
  company: LeadCompanyCandidate;
}

/** What trade and shipping records have in common. */
export interface CustomsRecord extends SourceRecord {
  importerName?: string;
  exporterName?: string;
  importerCountry?: string;
  exporterCountry?: string;
  originCountry?: string;
  hsCode?: string;
  productDescription?: string;
  quantity?: number;
  weight?: number;
}

export interface LeadTradeCandidate extends CustomsRecord {
  tradeDate?: string;
  hsDescription?: string;
  amount?: number;
  currency?: string;
  quantityUnit?: string;
  weightUnit?: string;
}

export interface LeadShippingCandidate extends CustomsRecord {
  billingNo?: string;
  containerNumber?: string;
  shippingDate?: string;
  vesselName?: string;
  flightNo?: string;
  carrier?: string;
  transportType?: string;
  localPort?: string;
  foreignPort?: string;
  fob?: number;
  cif?: number;
}

export interface LeadAnalysisSnapshot {
  analysisType: string;
  periodStart?: string;
  periodEnd?: string;
  /** The company that the analysis is about. */
  companyName?: string;
  metrics: Record<string, unknown>;
}

export interface LeadIngestSummary {
  taskId: string;
  runId: string;
  toolName: string;
  /** The first keyword and the region of the search batch, including what this result has added. */
  keyword: string | null;
  region: string | null;
  searchedAt: number;
  companiesCreated: number;
  companiesUpdated: number;
  contactsCreated: number;
  contactsUpdated: number;
  sourceRecords: number;
  trades: number;
  shippingRecords: number;
  snapshots: number;
}

export type CustomsRole = "importer" | "exporter";

/** An importer or exporter named in customs records. It is stored as a company only if the user confirms it. */
export interface CustomsPartyCandidate extends CustomsLocation {
  sourceIndex: number;
  companyName: string;
  role: CustomsRole;
  externalId?: string;
  /** The customs records that name this company, first the one that says most about its location. */
  evidence: readonly unknown[];
}

export interface CustomsCandidate {
  candidateId: string;
  companyName: string;
  role: CustomsRole;
  countryCode: string | null;
  province: string | null;
  city: string | null;
  address: string | null;
}

export interface CustomsCandidateBatch {
  mode: "confirmation_required";
  taskId: string;
  runId: string;
  toolName: string;
  searchedAt: number;
  /** Companies that were already in the customer base, so their records were added without asking the user. */
  known: { companyId: string; name: string }[];
  candidateCount: number;
  candidates: CustomsCandidate[];
}
