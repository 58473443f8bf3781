import type { CompanyChoice } from "./companies.ts";

export type LeadCleanupRule = "duplicates" | "empty" | "unreachable" | "stale" | "emptyTasks" | "selected";

export type LeadCleanupRisk = "low" | "medium" | "high";

/** The members of `CompanyChoice` name the companies for the rule "selected". */
export interface LeadCleanupRequest extends CompanyChoice {
  rules: string[];
  /**
   * A company is "stale" if no search has found it for this many days and nobody has worked on it. 30 to 3650; 180 when
   * absent.
   */
  staleDays?: number;
}

export interface LeadCleanupRuleSummary {
  rule: LeadCleanupRule;
  label: string;
  description: string;
  risk: LeadCleanupRisk;
  count: number;
  samples: { id: string; name: string; detail: string }[];
}

export interface LeadCleanupPreview {
  generatedAt: number;
  staleDays: number;
  trashCompanies: number;
  trashTasks: number;
  rules: LeadCleanupRuleSummary[];
  /** The ten latest jobs, and all others whose companies still lie in the trash. */
  recentJobs: LeadCleanupJob[];
}

/** Companies and search batches that were moved to the trash together, and are restored or deleted together. */
export interface LeadCleanupJob {
  id: string;
  rules: string[];
  /** The names of the first companies of the job that still exist. */
  names: string[];
  /** How many companies and search batches the job has moved to the trash. */
  affectedCompanies: number;
  affectedTasks: number;
  /** "completed" while its companies and batches lie in the trash. */
  status: "completed" | "restored" | "purged";
  createdAt: number;
  restoredAt: number | null;
}

export interface ExecutedLeadCleanupJob extends LeadCleanupJob {
  message: string;
}
