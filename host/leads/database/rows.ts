// The types of whole rows, as `SELECT *` returns them.
import type { LifecycleStatus } from "../../../shared/leads/lifecycle.ts";
import type { SearchStatus } from "../../../shared/leads/searchTasks.ts";

/**
 * Queries merely cast their results to this type, so nothing checks at run time that it matches
 * the table. Change a column and its field together, nullability included.
 */
export type CompanyRow = {
  id: number;
  public_id: string;
  name: string | null;
  normalized_name: string | null;
  /**
   * Not one fixed spelling: China may be stored as "cn", "PRC" or "中国". Compare through
   * `COUNTRY_KEY`, which turns each of these into "cn" and NULL into "".
   */
  country_code: string | null;
  province: string | null;
  city: string | null;
  address: string | null;
  website_url: string | null;
  primary_domain: string | null;
  industry: string | null;
  description: string | null;
  founded_on: string | null;
  employee_count: number | null;
  logo_url: string | null;
  latitude: number | null;
  longitude: number | null;
  categories: string | null;
  rating: number | null;
  review_count: number | null;
  opening_hours_json: string | null;
  map_place_id: string | null;
  map_url: string | null;
  lifecycle_status: LifecycleStatus;
  contact_count: number;
  source_count: number;
  followup_count: number;
  last_followup_at: number | null;
  next_followup_at: number | null;
  last_discovered_at: number | null;
  created_at: number;
  updated_at: number;
  /**
   * A company counts as active only while this and `deleted_at` are both NULL, so a query for live
   * companies has to test the two together.
   */
  merged_into_id: number | null;
  deleted_at: number | null;
  deletion_reason: string | null;
  cleanup_job_id: string | null;
};

/**
 * `status` and `completed_at` can be NULL even though `started_at` and `updated_at` are always
 * set, so a reader must handle a task without a status or an end.
 */
export interface SearchTaskRow {
  id: number;
  public_id: string;
  task_key: string;
  conversation_id: string | null;
  message_id: string | null;
  loop_id: string | null;
  user_request: string | null;
  title: string;
  keyword_text: string | null;
  keywords_json: string | null;
  region_label: string | null;
  country_code: string | null;
  latitude: number | null;
  longitude: number | null;
  status: SearchStatus | null;
  run_count: number;
  company_count: number;
  contact_count: number;
  trade_count: number;
  started_at: number;
  completed_at: number | null;
  updated_at: number;
  merged_into_id: number | null;
}
