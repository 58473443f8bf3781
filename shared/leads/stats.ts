/** Figures of the whole customer base, without what is merged or in the trash. */
export interface LeadStats {
  companies: number;
  contacts: number;
  candidates: number;
  /** Companies that are "following", "qualified" or "quoted". */
  following: number;
  /**
   * Counts the follow-ups that are due, not the companies: one company may have several, since a new follow-up does not
   * close the earlier ones.
   */
  dueFollowups: number;
  discoveryRuns: number;
  batches: number;
  /** How many companies came from each source, for the ten largest sources. `countryDistribution` has every country. */
  sourceDistribution: { source: string; count: number }[];
  countryDistribution: { country: string; count: number }[];
}
