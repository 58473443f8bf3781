import { Failure } from "../../../shared/failures/Failure.ts";
import type { CompanyChoice, CompanyListItem, CompanyQuery } from "../../../shared/leads/companies.ts";
import type { CursorPage } from "../../../shared/leads/paging.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import {
  channelsOfCompany,
  IS_EMAIL,
  IS_EMAIL_OR_PHONE,
  IS_PHONE,
  IS_SOCIAL,
  MAIN_CHANNEL_COLUMNS,
} from "../database/channelSql.ts";
import { readPage } from "../database/paging.ts";
import {
  distinctTexts,
  firstText,
  parseJson,
  parseJsonRecord,
  splitConcatenated,
} from "../database/values.ts";
import { countryCodeOf } from "../rules/countries.ts";
import { REGION_FIELDS, regionFromRequest } from "../rules/SearchMetadataExtractor.ts";
import type { CompanyFilter } from "./CompanyFilter.ts";
import { ACTIVE_COMPANIES_AMONG, BULK_LIMIT } from "./companyLookups.ts";

const countValues = (test: string) =>
  `(SELECT count(DISTINCT ch.normalized_value) FROM ${channelsOfCompany(test)})`;

const latestRun = (column: string) => `(
  SELECT r.${column} FROM source_records s CROSS JOIN discovery_runs r ON r.id = s.run_id
  WHERE s.company_id = c.id AND r.${column} IS NOT NULL ORDER BY r.started_at DESC, r.id DESC LIMIT 1)`;

/** Selects a `CompanyListItem`, except for some texts that `mapCompanyListItem` still has to convert. */
const LIST_ROW = `
  SELECT
    c.public_id AS id,
    ifnull(c.name, '') AS name,
    nullif(c.country_code, '') AS countryCode,
    nullif(c.city, '') AS city,
    nullif(c.website_url, '') AS websiteUrl,
    nullif(c.primary_domain, '') AS primaryDomain,
    nullif(c.industry, '') AS industry,
    nullif(c.address, '') AS address,
    nullif(c.province, '') AS province,
    c.latitude,
    c.longitude,
    nullif(c.categories, '') AS categories,
    c.rating,
    c.review_count AS reviewCount,
    nullif(c.map_place_id, '') AS mapPlaceId,
    nullif(c.map_url, '') AS mapUrl,
    nullif(c.logo_url, '') AS logoUrl,
    c.opening_hours_json AS openingHours,
    ifnull(nullif(c.lifecycle_status, ''), 'candidate') AS lifecycleStatus,
    c.contact_count AS contactCount,
    ${countValues(IS_EMAIL)} AS emailCount,
    ${countValues(IS_PHONE)} AS phoneCount,
    ${countValues(IS_SOCIAL)} AS socialCount,
    (SELECT count(DISTINCT ch.contact_id) FROM ${channelsOfCompany(IS_EMAIL_OR_PHONE)}) AS contactableCount,
    c.source_count AS sourceCount,
    c.followup_count AS followupCount,
    nullif(c.last_followup_at, 0) AS lastFollowupAt,
    nullif(c.next_followup_at, 0) AS nextFollowupAt,
    ifnull(c.last_discovered_at, 0) AS lastDiscoveredAt,
    c.updated_at AS updatedAt,
    (SELECT group_concat(DISTINCT source_channel) FROM source_records WHERE company_id = c.id) AS sources,
    (SELECT source_channel FROM source_records WHERE company_id = c.id ORDER BY observed_at, id LIMIT 1)
      AS primarySource,
    ${MAIN_CHANNEL_COLUMNS},
    task.public_id AS lastTaskId,
    run.public_id AS lastRunId,
    nullif(task.keyword_text, '') AS lastSearchKeyword,
    run.query_json AS lastQuery,
    task.user_request AS lastRequest,
    run.started_at AS lastSearchedAt
  FROM companies c
  LEFT JOIN discovery_runs run ON run.id = ${latestRun("id")}
  LEFT JOIN lead_search_tasks task ON task.id = ifnull(run.task_id, ${latestRun("task_id")})
  WHERE c.id = ?`;

type CompanyListRow = Omit<CompanyListItem, "openingHours" | "sources" | "lastSearchRegion"> &
  Record<"openingHours" | "sources" | "lastRequest" | "lastQuery", string | null>;

export class CompanyList {
  readonly #db: CachedStatementDatabase;
  readonly #filter: CompanyFilter;

  constructor(db: CachedStatementDatabase, filter: CompanyFilter) {
    this.#db = db;
    this.#filter = filter;
  }

  /** Lists companies, the most recently changed first. */
  queryCompanies(query: CompanyQuery): CursorPage<CompanyListItem> {
    const where = this.#filter.buildCompanyWhere(query);
    const list = {
      from: "companies c",
      time: "c.updated_at",
      where,
      defaultLimit: 80,
      isCostly: where.isCostly,
    };
    return readPage(this.#db, list, query, (rowId) => this.readItem(rowId));
  }

  /** For a bulk action: the ids of all companies that match, in the list's order. */
  queryCompanyIds(query: CompanyQuery, excludedIds?: string[]): string[] {
    const { sql, values } = this.#filter.buildCompanyWhere(query, excludedIds);
    return this.#db.column(
      `SELECT c.public_id FROM companies c WHERE ${sql} ORDER BY c.updated_at DESC, c.id DESC LIMIT ${BULK_LIMIT}`,
      ...values,
    );
  }

  /**
   * Fails if the filter finds another number of companies than the user saw when he chose all results: some may have
   * been found or changed since.
   */
  checkStillMatches({ companyQuery, excludedCompanyIds, expectedCount }: CompanyChoice): void {
    if (!companyQuery || expectedCount === undefined) return;
    const { sql, values } = this.#filter.buildCompanyWhere(companyQuery, excludedCompanyIds);
    const count = this.#db.count(`companies c WHERE ${sql}`, ...values);
    if (count !== expectedCount) throw new Failure("leads.resultsChanged", { count });
  }

  filterActiveCompanyPublicIds(publicIds: string[]): string[] {
    return this.#db.column(
      `SELECT c.public_id FROM ${ACTIVE_COMPANIES_AMONG}`,
      JSON.stringify(distinctTexts(publicIds)),
    );
  }

  readItem(rowId: number): CompanyListItem {
    return mapCompanyListItem(this.#db.one(LIST_ROW, rowId));
  }
}

function mapCompanyListItem({ lastRequest, lastQuery, ...row }: CompanyListRow): CompanyListItem {
  // The region that the latest search was asked to cover. The `region_label` of its batch may only say where most of
  // the companies found are.
  const region = firstText(parseJsonRecord(lastQuery), REGION_FIELDS) || regionFromRequest(lastRequest);
  return {
    ...row,
    // A region that is a whole country is left out if the company's own country is known. Side by side they would
    // repeat ("US · 美国") or contradict each other ("AT · Germany").
    lastSearchRegion: region && !(row.countryCode && countryCodeOf(region)) ? region : null,
    openingHours: parseJson(row.openingHours),
    sources: splitConcatenated(row.sources),
  };
}
