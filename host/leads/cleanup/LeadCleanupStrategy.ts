import type { LeadCleanupRisk, LeadCleanupRule } from "../../../shared/leads/cleanup.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";

export interface LeadCleanupContext {
  now: number;
  staleDays: number;
  /** The chosen companies; only the rule "selected" uses them. */
  companyIds: string[];
}

export interface LeadCleanupCandidate {
  entityId: number;
  publicId: string;
  /** The name of the company, or the title of the search batch. */
  name: string;
  /** In a few words, why this company or search batch should go to the trash. */
  detail: string;
}

/** A cleanup rule: it finds companies or search batches that are not worth keeping. */
export interface LeadCleanupStrategy {
  rule: LeadCleanupRule;
  entityKind: "company" | "task";
  /** Also stored with each company or search batch that this rule moves to the trash, as the reason. */
  label: string;
  description: string;
  risk: LeadCleanupRisk;
  find(db: CachedStatementDatabase, context: LeadCleanupContext): LeadCleanupCandidate[];
}
