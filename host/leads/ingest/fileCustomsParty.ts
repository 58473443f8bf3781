import { recordsIn } from "../../../shared/looseValues.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { parseJson } from "../database/values.ts";
import { normalizeText } from "../rules/identity.ts";
import { shippingFromRow, tradeFromRow } from "../tradeData/normalizers/customsNormalizers.ts";
import { EntityWriter } from "./EntityWriter.ts";
import { RunRecordWriter } from "./RunRecordWriter.ts";

export interface CandidateRow {
  id: number;
  status: string;
  role: string;
  source_index: number;
  external_id: string | null;
  /**
   * The customs records that name the company, first the one that says most about its location. Older rows hold only
   * that first one.
   */
  evidence_json: string | null;
}

interface FindingRun {
  id: number;
  sourceChannel: string;
  toolName: string;
}

/** Adds the customs records that name a candidate to its company. The company then counts as found by this run. */
export function fileCustomsParty(
  db: CachedStatementDatabase,
  run: FindingRun,
  candidate: CandidateRow,
  companyId: number,
  time: number,
): void {
  const evidence = recordsIn([parseJson(candidate.evidence_json)].flat());
  const records = new RunRecordWriter(db, run, time);
  const { source_index: sourceIndex, external_id } = candidate;
  const record = { sourceIndex, externalId: external_id ?? undefined, raw: evidence[0] ?? {} };
  records.insertSourceRecord("company", record, companyId);

  const imports = candidate.role === "importer";
  // The record is linked to this company only. The company on its other side has not been confirmed.
  const parties = { importerId: imports ? companyId : null, exporterId: imports ? null : companyId };
  let counted = 0;
  for (const raw of evidence) {
    const isShipping = run.toolName === "query_shipping";
    const filed = (isShipping ? shippingFromRow : tradeFromRow)(raw, 0);
    const { importerName, exporterName } = filed;
    // A candidate that was added by hand has no customs record.
    if (!(imports ? importerName : exporterName)) continue;
    if (isShipping) records.upsertShipping(filed, parties);
    else records.upsertTrade(filed, parties);
    // If both companies of a customs record are confirmed, the record must still be counted only once.
    const [otherName, otherRole] = imports ? [exporterName, "exporter"] : [importerName, "importer"];
    const isKnown =
      "lead_customs_candidates WHERE run_id = ? AND normalized_name = ? AND role = ? AND status = 'confirmed'";
    if (db.count(isKnown, run.id, normalizeText(otherName), otherRole) === 0) counted++;
  }
  new EntityWriter(db).refreshCompanyCounters(companyId, time);
  db.run(
    "UPDATE discovery_runs SET company_count = company_count + 1, trade_count = trade_count + ? WHERE id = ?",
    counted,
    run.id,
  );
  db.update("lead_customs_candidates", candidate.id, { status: "confirmed", company_id: companyId });
}
