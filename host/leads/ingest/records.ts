// What one result of a data tool is turned into before it is stored. Texts arrive trimmed.
import type { CustomsLocation } from "../rules/CustomsLocationResolver.ts";

/** Where a result came from. */
export interface LeadIngestContext {
  toolName: string;
  /** The tool's input. */
  query: Record<string, unknown>;
  rawArtifactPath?: string;
  /** Results with one key form one search batch; one without a key gets a batch of its own. */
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
  /** Its position in the result. */
  sourceIndex: number;
  /** Its id at the source. */
  externalId?: string;
  /** As it was received. */
  raw: unknown;
}

export interface LeadChannelCandidate {
  /** Where the value lives: "email", "phone", "web", "linkedin", "whatsapp". */
  namespace: string;
  /** What it is: "email", "mobile", "website", "social", "person_profile", "place_id". */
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
  /** A headline or short introduction. */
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
  /** The batch's first keyword and its region, with this result. */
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

/** A party of a customs record, which becomes a company only once the user confirms it. */
export interface CustomsPartyCandidate extends CustomsLocation {
  sourceIndex: number;
  companyName: string;
  role: CustomsRole;
  externalId?: string;
  /** The records that name it, the one that tells most about its place first. */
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
  /** Customers whose records were filed without a question. */
  known: { companyId: string; name: string }[];
  candidateCount: number;
  candidates: CustomsCandidate[];
}
