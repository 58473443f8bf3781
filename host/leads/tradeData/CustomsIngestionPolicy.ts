import { clean } from "../database/values.ts";
import type { CustomsPartyCandidate, CustomsRole, LeadIngestBatch } from "../ingest/records.ts";
import { type CustomsLocation, customsLocationResolver } from "../rules/CustomsLocationResolver.ts";

const BOTH: CustomsRole[] = ["importer", "exporter"];

/** The companies that each customs tool can find. Asked about an importer, it finds the exporters who sell to him. */
const ROLES_FOUND: Record<string, CustomsRole[]> = {
  query_hs_product: BOTH,
  query_importer: ["exporter"],
  query_exporter: ["importer"],
  query_recent_trade: BOTH,
  query_trade_intelligence: BOTH,
  query_shipping: BOTH,
};

/** Customs records also name forwarders and competitors, so the user has to confirm the companies in them. */
class CustomsIngestionPolicy {
  requiresConfirmation(toolName: string): boolean {
    return Object.hasOwn(ROLES_FOUND, toolName);
  }

  /**
   * Each company in a tool's result once, with all customs records that name it. Its location comes from the record
   * that says most about it.
   */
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

/** The key by which names are compared: the same for "Acme Co., Ltd." and "ACME CO LTD". */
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
