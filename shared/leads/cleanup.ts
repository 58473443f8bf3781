import type { CompanyChoice } from "./companies.ts";

export type LeadCleanupRule = "duplicates" | "empty" | "unreachable" | "stale" | "emptyTasks" | "selected";

export type LeadCleanupRisk = "low" | "medium" | "high";

/** The choice of companies serves the rule "selected". */
export interface LeadCleanupRequest extends CompanyChoice {
  rules: string[];
  /** From 30 to 3650; 180 without it. */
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
  /** All that lie in the trash, and the latest of the others. */
  recentJobs: LeadCleanupJob[];
}

/** One move to the trash, which is restored or purged as a whole. */
export interface LeadCleanupJob {
  id: string;
  rules: string[];
  /** Of its first companies that still exist. */
  names: string[];
  /** The counts at the time of the move. */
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
