// Reads what the lead routes get in a query string or a body. A value of the wrong type is ignored.
import { isRecord } from "../../shared/isRecord.ts";
import type { CompanyChoice, CompanyQuery } from "../../shared/leads/companies.ts";
import type { PageRequest } from "../../shared/leads/paging.ts";
import { givenText, ifText } from "../../shared/looseValues.ts";
import { ApiFailure } from "../api/ApiFailure.ts";

type Input = Record<string, unknown>;

export function invalid(message: string): ApiFailure {
  return new ApiFailure("INVALID_PARAMS", message);
}

export function required(value: unknown, name: string): string {
  const given = givenText(value);
  if (!given) throw invalid(`${name} is required`);
  return given;
}

export function number(value: unknown): number | undefined {
  return Number(value) || undefined;
}

export function parseStringArray(value: unknown): string[] | undefined {
  return Array.isArray(value) ? value.map(String).filter(Boolean) : undefined;
}

/** False asks for companies that lack something, such as an email address. Undefined means no filter. */
function optionalBoolean(value: unknown): boolean | undefined {
  if (value === true || value === "true") return true;
  return value === false || value === "false" ? false : undefined;
}

export function parsePage(input: Input): PageRequest {
  return { limit: number(input.limit), cursor: ifText(input.cursor) };
}

/** Used for the list and for bulk actions, so that "all results" are exactly the companies that the list shows. */
export function parseCompanyFilter(input: Input): CompanyQuery {
  return {
    query: ifText(input.query),
    status: ifText(input.status),
    country: ifText(input.country),
    source: ifText(input.source),
    toolName: ifText(input.toolName),
    taskId: ifText(input.taskId),
    runId: ifText(input.runId),
    selectionId: ifText(input.selectionId),
    keyword: ifText(input.keyword),
    region: ifText(input.region),
    searchedFrom: number(input.searchedFrom),
    searchedTo: number(input.searchedTo),
    hasWebsite: optionalBoolean(input.hasWebsite),
    hasEmail: optionalBoolean(input.hasEmail),
    hasPhone: optionalBoolean(input.hasPhone),
    hasSocial: optionalBoolean(input.hasSocial),
    minContacts: number(input.minContacts),
    followup: ["any", "never", "done", "due"].find((state) => state === input.followup),
  };
}

/** A `companyQuery` without any filter means all companies. */
export function parseCompanyChoice(input: Input, purpose = ""): CompanyChoice {
  const companyIds = parseStringArray(input.companyIds);
  const companyQuery = isRecord(input.companyQuery) ? parseCompanyFilter(input.companyQuery) : undefined;
  if (!companyIds?.length && !companyQuery) throw invalid(`companyIds or companyQuery is required${purpose}`);
  return {
    companyIds,
    companyQuery,
    excludedCompanyIds: parseStringArray(input.excludedCompanyIds),
    expectedCount: number(input.expectedCount),
  };
}
