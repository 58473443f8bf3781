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
  /** The ten largest sources, and below them the ten largest countries. */
  sourceDistribution: { source: string; count: number }[];
  countryDistribution: { country: string; count: number }[];
}
