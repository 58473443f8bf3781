import { clean } from "../database/values.ts";
import type { CustomsPartyCandidate, CustomsRole, LeadIngestBatch } from "../ingest/records.ts";
import { type CustomsLocation, customsLocationResolver } from "../rules/CustomsLocationResolver.ts";

const BOTH: CustomsRole[] = ["importer", "exporter"];

/** Whom each customs tool can find: asked about a buyer, it finds suppliers. */
const ROLES_FOUND: Record<string, CustomsRole[]> = {
  query_hs_product: BOTH,
  query_importer: ["exporter"],
  query_exporter: ["importer"],
  query_recent_trade: BOTH,
  query_trade_intelligence: BOTH,
  query_shipping: BOTH,
};

/** Customs records name forwarders and competitors beside buyers, so their parties wait for the user's word. */
class CustomsIngestionPolicy {
  requiresConfirmation(toolName: string): boolean {
    return Object.hasOwn(ROLES_FOUND, toolName);
  }

  /** Each party once, with all its records, and named by the one that tells most about its place. */
  candidates(
    toolName: string,
    query: Record<string, unknown>,
    batch: LeadIngestBatch,
  ): CustomsPartyCandidate[] {
    const askedAbout = [query.importer, query.exporter].map(clean).filter(Boolean).map(nameKey);
    const parties = new Map<string, CustomsPartyCandidate & { evidence: unknown[] }>();
    for (const record of [...batch.trades, ...batch.shipping]) {
      for (const role of ROLES_FOUND[toolName] ?? []) {
        const companyName = clean(record[`${role}Name`]);
        if (!companyName || askedAbout.includes(nameKey(companyName))) continue;
        const location = customsLocationResolver.resolve(record[`${role}Country`]);
        const key = `${role}:${nameKey(companyName)}`;
        const known = parties.get(key);
        if (known && scoreOf(known) >= scoreOf(location)) {
          known.evidence.push(record.raw);
          continue;
        }
        const { sourceIndex, externalId, raw } = record;
        const evidence = [raw, ...(known?.evidence ?? [])];
        parties.set(key, { sourceIndex, companyName, role, externalId, evidence, ...location });
      }
    }
    return [...parties.values()];
  }
}

export const customsIngestionPolicy = new CustomsIngestionPolicy();

/** "Acme Co., Ltd." is "ACME CO LTD". */
function nameKey(name: string): string {
  return name
    .normalize("NFKC")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();
}

function scoreOf({ countryCode, province, city, address }: CustomsLocation): number {
  return (countryCode ? 4 : 0) + (province ? 2 : 0) + (city ? 2 : 0) + (address ? 1 : 0);
}
