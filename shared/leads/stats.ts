/** Figures of the whole customer base, without what is merged or in the trash. */
export interface LeadStats {
  companies: number;
  contacts: number;
  candidates: number;
  /** Companies that are "following", "qualified" or "quoted". */
  following: number;
  /** Follow-up tasks, not companies: a later follow-up closes no earlier task. */
  dueFollowups: number;
  discoveryRuns: number;
  batches: number;
  /** The ten largest of each. */
  sourceDistribution: { source: string; count: number }[];
  countryDistribution: { country: string; count: number }[];
}
