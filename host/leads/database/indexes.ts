// SQLite uses a partial index, or one over an expression, only for a statement that repeats the index's text exactly.
// So these texts are exported from here. If you change one, rename its index, or old files keep the old index.
import { isBlank, literals } from "./sql.ts";

/** All the names under which sources and users store these two countries. */
export const COUNTRY_ALIAS_GROUPS = {
  cn: ["cn", "chn", "china", "prc", "中国", "中国大陆", "mainland china"],
  us: ["us", "usa", "united states", "united states of america", "美国"],
};

const STORED_COUNTRY = "lower(trim(ifnull(country_code, '')))";
const GROUP_OF_COUNTRY = Object.entries(COUNTRY_ALIAS_GROUPS).map(
  ([group, aliases]) => `WHEN ${STORED_COUNTRY} IN ${literals(aliases)} THEN '${group}'`,
);
/** SQL for a company's country in lower case: "cn" or "us" for any name of these two, and "" if none is stored. */
export const COUNTRY_KEY = `CASE ${GROUP_OF_COUNTRY.join(" ")} ELSE ${STORED_COUNTRY} END`;

/** A Chinese word can occur only in a name with characters outside ASCII. */
export const HAS_NON_ASCII_NAME = "name GLOB '*[^ -~]*'";
export const HAS_NO_WEB_IDENTITY = "website_url IS NULL AND primary_domain IS NULL";
export const HAS_BLANK_SITE = `${isBlank("website_url")} AND ${isBlank("primary_domain")}`;
export const HAS_UNTIDY_COUNTRY = "country_code NOT GLOB '[A-Z][A-Z]'";

export const CHANNEL_IDENTITY =
  "(normalized_value, namespace, kind, ifnull(contact_id, 0), iif(contact_id IS NULL, company_id, 0))";

const ACTIVE = "deleted_at IS NULL AND merged_into_id IS NULL";

/**
 * Defines an index on a column that is mostly NULL. Without it, deleting a row that the column refers to would scan the
 * whole table. The NULLs are left out, or SQLite would also use the index to find them, which is slow.
 */
function whereSet(table: string, column: string): string {
  return `${table} (${column}) WHERE ${column} IS NOT NULL`;
}

const LOOKUPS = {
  // Holds every column that the list's simple filters and the statistics read, so that the table itself isn't read.
  ix_companies_active: `companies (deleted_at, merged_into_id, updated_at, id, lifecycle_status, country_code,
    contact_count, followup_count, next_followup_at)`,
  ix_companies_country: `companies (${COUNTRY_KEY}, deleted_at, merged_into_id, updated_at)`,
  ix_companies_domain: "companies (primary_domain)",
  ix_companies_name: "companies (normalized_name, country_code)",
  ix_companies_non_ascii_name: `companies (name) WHERE ${HAS_NON_ASCII_NAME}`,
  ix_companies_without_web: `companies (normalized_name) WHERE ${HAS_NO_WEB_IDENTITY} AND ${ACTIVE}`,
  ix_companies_blank_site: `companies (id) WHERE ${HAS_BLANK_SITE}`,
  // A search for a region reads this index from end to end, which costs a fraction of reading the table.
  ix_companies_place: "companies (country_code, province, city, address)",
  ix_companies_untidy_country: `companies (id) WHERE ${HAS_UNTIDY_COUNTRY}`,
  ix_companies_merged: whereSet("companies", "merged_into_id"),
  ix_companies_cleanup_job: whereSet("companies", "cleanup_job_id"),
  ix_companies_deleted: "companies (deleted_at, updated_at DESC)",
  ix_companies_coordinates: "companies (latitude, longitude)",
  ix_companies_map_place: "companies (map_place_id)",
  ix_companies_rating: "companies (rating DESC)",

  ix_contacts_company: "contacts (company_id, merged_into_id, updated_at)",
  ix_contacts_merged: whereSet("contacts", "merged_into_id"),
  ix_channels_company: "entity_channels (company_id, kind, namespace, contact_id)",
  ix_channels_contact: whereSet("entity_channels", "contact_id"),

  ix_search_tasks_deleted: "lead_search_tasks (deleted_at, updated_at DESC)",
  ix_search_tasks_merged: "lead_search_tasks (merged_into_id, updated_at DESC)",
  ix_search_tasks_provenance: "lead_search_tasks (conversation_id, message_id)",
  ix_discovery_runs_task: "discovery_runs (task_id, started_at DESC)",
  ix_sources_run: "source_records (run_id, company_id, contact_id)",
  ix_sources_company: "source_records (company_id, observed_at)",
  ix_sources_channel: "source_records (source_channel, company_id)",
  ix_sources_contact: whereSet("source_records", "contact_id"),

  ix_trades_importer: "trade_transactions (importer_company_id)",
  ix_trades_exporter: "trade_transactions (exporter_company_id)",
  ix_shipping_importer: "shipping_records (importer_company_id)",
  ix_shipping_exporter: "shipping_records (exporter_company_id)",
  ix_analyses_run: "trade_analysis_snapshots (run_id)",
  ix_analyses_company: "trade_analysis_snapshots (company_id)",
  ix_candidates_company: whereSet("lead_customs_candidates", "company_id"),

  ix_followups_company: "followup_activities (company_id, occurred_at)",
  ix_followups_contact: whereSet("followup_activities", "contact_id"),
  ix_followup_tasks_company: "followup_tasks (company_id, status)",
  ix_followup_tasks_contact: whereSet("followup_tasks", "contact_id"),
  ix_followup_tasks_activity: "followup_tasks (activity_id)",
  ix_selections_task: whereSet("lead_selection_sets", "task_id"),
  ix_selection_items_company: "lead_selection_items (company_id)",

  ix_cleanup_items_job: "lead_cleanup_job_items (job_id, entity_kind, entity_id)",

  ix_outreach_jobs_campaign: "lead_auto_development_jobs (campaign_id, status)",
  ix_outreach_jobs_company: "lead_auto_development_jobs (company_id)",
  ix_outreach_jobs_conversation: "lead_auto_development_jobs (conversation_id)",
  ix_outreach_drafts_job: "lead_auto_development_drafts (job_id)",
};

export const INDEXES = [
  // The new index, `ux_channels_holder`, begins with the channel's value. If it began with the namespace, SQLite would
  // use it for every query on a namespace.
  "DROP INDEX IF EXISTS ux_channels_identity",
  `CREATE UNIQUE INDEX IF NOT EXISTS ux_channels_holder ON entity_channels ${CHANNEL_IDENTITY}`,
  ...Object.entries(LOOKUPS).map(([name, target]) => `CREATE INDEX IF NOT EXISTS ${name} ON ${target}`),
].join(";\n");
