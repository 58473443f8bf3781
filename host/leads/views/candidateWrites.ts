import { randomUUID } from "node:crypto";
import { active } from "../database/sql.ts";
import { parseJson, parseJsonRecord } from "../database/values.ts";
import { EntityWriter } from "../ingest/EntityWriter.ts";
import { RunRecordWriter } from "../ingest/RunRecordWriter.ts";
import { SearchTaskWriter } from "../ingest/SearchTaskWriter.ts";
import { customsLocationResolver } from "../rules/CustomsLocationResolver.ts";
import { normalizeText } from "../rules/identity.ts";
import { shippingFromRow, tradeFromRow } from "../tradeData/normalizers/customsNormalizers.ts";
import type { ViewWrite, ViewWriter } from "./ViewWrite.ts";

const DECIDABLE = ["company_name", "country_code", "province", "city", "address", "status"];

interface CandidateRow {
  id: number;
  status: string;
  role: string;
  source_index: number;
  external_id: string | null;
  evidence_json: string | null;
}

/** A party of customs data can be corrected while it is "pending", and is then "confirmed" or "rejected" for good. */
export const candidateWriter: ViewWriter = {
  insertable: ["candidate_id", "run_id", "role", ...DECIDABLE],
  updatable: DECIDABLE,

  insert(write) {
    const { db, time } = write;
    const run = runOf(write);
    const role = write.required("role");
    if (role !== "importer" && role !== "exporter") throw new Error('role must be "importer" or "exporter"');
    const { name, ...place } = partyOf(write);
    const twin = "lead_customs_candidates WHERE run_id = ? AND normalized_name = ? AND role = ?";
    if (db.count(twin, run.id, normalizeText(name), role) > 0)
      throw new Error(`The candidate already exists: ${name}`);
    // Past every index of the run, so that its provenance row collides with none.
    const { sourceIndex } = db.one<{ sourceIndex: number }>(
      `SELECT 1 + max((SELECT ifnull(max(source_index), -1) FROM lead_customs_candidates WHERE run_id = ?1),
                      (SELECT ifnull(max(record_index), -1) FROM source_records WHERE run_id = ?1)) AS sourceIndex`,
      run.id,
    );
    const publicId = write.text("candidate_id") ?? randomUUID();
    const party = { sourceIndex, companyName: name, role, evidence: {}, ...place } as const;
    new RunRecordWriter(db, run, time).stageCandidate(party, publicId);
    decide(write, readCandidate(write, publicId), write.text("status") ?? "pending");
  },

  update(write) {
    const candidate = readCandidate(write, write.earlier("candidate_id"));
    if (candidate.status !== "pending") throw new Error(`The candidate is already ${candidate.status}`);
    const { name, countryCode = null, province = null, city = null, address = null } = partyOf(write);
    write.db.update("lead_customs_candidates", candidate.id, {
      company_name: name,
      normalized_name: normalizeText(name),
      country_code: countryCode,
      province,
      city,
      address,
    });
    decide(write, candidate, write.required("status"));
  },
};

function decide(write: ViewWrite, candidate: CandidateRow, status: string): void {
  if (!["pending", "confirmed", "rejected"].includes(status)) {
    throw new Error('status must be "pending", "confirmed" or "rejected"');
  }
  const companyId = status === "confirmed" ? confirm(write, candidate) : null;
  write.db.update("lead_customs_candidates", candidate.id, { status, company_id: companyId });
}

/** The party becomes, or finds, its company, which then counts as found by the candidate's run. */
function confirm(write: ViewWrite, candidate: CandidateRow): number {
  const { db, time } = write;
  const run = runOf(write);
  const entities = new EntityWriter(db);
  const { id } = entities.upsertCompany(partyOf(write), time);
  const record = {
    sourceIndex: candidate.source_index,
    externalId: candidate.external_id ?? undefined,
    raw: parseJson(candidate.evidence_json),
  };
  const records = new RunRecordWriter(db, run, time);
  records.insertSourceRecord("company", record, id);
  const isFiled = fileEvidence(records, run.toolName, candidate, id);
  // The two parties of one record have neighbouring indexes, and the record counts once.
  const otherSide = "lead_customs_candidates WHERE run_id = ? AND source_index = ? AND status = 'confirmed'";
  const isCounted = isFiled && db.count(otherSide, run.id, candidate.source_index ^ 1) === 0;
  entities.refreshCompanyCounters(id, time);
  db.run(
    "UPDATE discovery_runs SET company_count = company_count + 1, trade_count = trade_count + ? WHERE id = ?",
    Number(isCounted),
    run.id,
  );
  new SearchTaskWriter(db).refreshSearchTaskCounters(run.taskId, time);
  return id;
}

/** Links the record on this party's side only: nobody has confirmed the other. One added by hand has no record. */
function fileEvidence(
  records: RunRecordWriter,
  toolName: string,
  candidate: CandidateRow,
  companyId: number,
) {
  const imports = candidate.role === "importer";
  const parties = { importerId: imports ? companyId : null, exporterId: imports ? null : companyId };
  const isShipping = toolName === "query_shipping";
  const record = (isShipping ? shippingFromRow : tradeFromRow)(parseJsonRecord(candidate.evidence_json), 0);
  if (!(imports ? record.importerName : record.exporterName)) return false;
  if (isShipping) records.upsertShipping(record, parties);
  else records.upsertTrade(record, parties);
  return true;
}

function partyOf(write: ViewWrite) {
  const country = write.text("country_code");
  return {
    name: write.required("company_name"),
    countryCode: customsLocationResolver.normalizeCountry(country) ?? country,
    province: write.text("province"),
    city: write.text("city"),
    address: write.text("address"),
  };
}

function runOf(write: ViewWrite) {
  const publicId = write.required("run_id");
  const run = write.db.get<{ id: number; sourceChannel: string; toolName: string; taskId: number }>(
    `SELECT r.id, r.source_channel AS sourceChannel, r.tool_name AS toolName, t.id AS taskId
     FROM discovery_runs r JOIN lead_search_tasks t ON t.id = r.task_id WHERE r.public_id = ? AND ${active("t")}`,
    publicId,
  );
  if (!run) throw new Error(`Run not found: ${publicId}`);
  return run;
}

function readCandidate({ db }: ViewWrite, publicId: string): CandidateRow {
  return db.one("SELECT * FROM lead_customs_candidates WHERE public_id = ?", publicId);
}
