import { randomUUID } from "node:crypto";
import { active } from "../database/sql.ts";
import { EntityWriter } from "../ingest/EntityWriter.ts";
import { type CandidateRow, fileCustomsParty } from "../ingest/fileCustomsParty.ts";
import { RunRecordWriter } from "../ingest/RunRecordWriter.ts";
import { SearchTaskWriter } from "../ingest/SearchTaskWriter.ts";
import { customsLocationResolver } from "../rules/CustomsLocationResolver.ts";
import { normalizeText } from "../rules/identity.ts";
import type { ViewWrite, ViewWriter } from "./ViewWrite.ts";

const DECIDABLE = ["company_name", "country_code", "province", "city", "address", "status"];

/** Lets the agent edit candidates from customs data while they are "pending"; "confirmed" and "rejected" are final. */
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
    // Higher than every index in this run, because the candidate may get a source record, whose index must be unique.
    const { sourceIndex } = db.one<{ sourceIndex: number }>(
      `SELECT 1 + max((SELECT ifnull(max(source_index), -1) FROM lead_customs_candidates WHERE run_id = ?1),
                      (SELECT ifnull(max(record_index), -1) FROM source_records WHERE run_id = ?1)) AS sourceIndex`,
      run.id,
    );
    const publicId = write.text("candidate_id") ?? randomUUID();
    const party = { sourceIndex, companyName: name, role, evidence: [], ...place } as const;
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
  if (status === "confirmed") confirm(write, candidate);
  else write.db.update("lead_customs_candidates", candidate.id, { status, company_id: null });
}

/** Turns the candidate into a company, or adds its records to the company if that already exists. */
function confirm(write: ViewWrite, candidate: CandidateRow): void {
  const { db, time } = write;
  const run = runOf(write);
  const { id } = new EntityWriter(db).upsertCompany(partyOf(write), time);
  fileCustomsParty(db, run, candidate, id, time);
  new SearchTaskWriter(db).refreshSearchTaskCounters(run.taskId, time);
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
