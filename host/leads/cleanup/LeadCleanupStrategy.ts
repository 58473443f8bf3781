import type { LeadCleanupRisk, LeadCleanupRule } from "../../../shared/leads/cleanup.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";

export interface LeadCleanupContext {
  now: number;
  staleDays: number;
  /** For the rule "selected". */
  companyIds: string[];
}

export interface LeadCleanupCandidate {
  entityId: number;
  publicId: string;
  /** A company's name or a batch's title. */
  name: string;
  /** Why it is proposed, in a few words. */
  detail: string;
}

/** A rule that finds what is not worth keeping. */
export interface LeadCleanupStrategy {
  rule: LeadCleanupRule;
  entityKind: "company" | "task";
  /** Also stored as the reason of what the rule moves to the trash. */
  label: string;
  description: string;
  risk: LeadCleanupRisk;
  find(db: CachedStatementDatabase, context: LeadCleanupContext): LeadCleanupCandidate[];
}
