import { randomUUID } from "node:crypto";
import { messageOf } from "../../api/ApiFailure.ts";
import { log } from "../../log.ts";
import { findActiveCompany } from "../companies/companyLookups.ts";
import type { CachedStatementDatabase } from "../database/CachedStatementDatabase.ts";
import { type Clock, parseJsonStrings, safeJson, storedMessage } from "../database/values.ts";
import { customsLocationResolver } from "../rules/CustomsLocationResolver.ts";
import { normalizeText } from "../rules/identity.ts";
import { LeadSourceClassifier } from "../rules/LeadSourceClassifier.ts";
import { EntityWriter, type StoredEntity } from "./EntityWriter.ts";
import { type CandidateRow, fileCustomsParty } from "./fileCustomsParty.ts";
import { RunRecordWriter, type TradeParties } from "./RunRecordWriter.ts";
import type {
  CompanyFacts,
  CustomsCandidate,
  CustomsCandidateBatch,
  CustomsPartyCandidate,
  CustomsRecord,
  LeadChannelCandidate,
  LeadIngestBatch,
  LeadIngestContext,
  LeadIngestSummary,
} from "./records.ts";
import { SearchTaskWriter } from "./SearchTaskWriter.ts";

interface Run extends StoredEntity {
  task: StoredEntity;
  sourceChannel: string;
  startedAt: number;
}

/** Stores each result of a data tool as one run of a search batch: completely, or as a failed run without records. */
export class LeadIngestion {
  readonly #db: CachedStatementDatabase;
  readonly #now: Clock;
  readonly #entities: EntityWriter;
  readonly #tasks: SearchTaskWriter;
  readonly #sources = new LeadSourceClassifier();

  constructor(db: CachedStatementDatabase, now: Clock) {
    this.#db = db;
    this.#now = now;
    this.#entities = new EntityWriter(db);
    this.#tasks = new SearchTaskWriter(db);
  }

  ingest(context: LeadIngestContext, batch: LeadIngestBatch): LeadIngestSummary {
    return this.#asRun(context, (run) => {
      const counts = this.#writeRecords(run, batch);
      this.#complete(run, this.#now(), {
        company_count: counts.companiesCreated + counts.companiesUpdated,
        contact_count: counts.contactsCreated + counts.contactsUpdated,
        trade_count: counts.trades + counts.shippingRecords,
      });
      const task = this.#tasks.read(run.task.id);
      return {
        ...receiptOf(run, context),
        keyword: parseJsonStrings(task?.keywords_json ?? null)[0] ?? null,
        region: task?.region_label ?? null,
        ...counts,
      };
    });
  }

  /**
   * Stores the companies in a customs result as candidates, which the user has to confirm. Records about companies that
   * are already in the database are added to them at once.
   */
  stageCustomsCandidates(
    context: LeadIngestContext,
    parties: CustomsPartyCandidate[],
  ): CustomsCandidateBatch {
    return this.#asRun(context, (run) => {
      const records = new RunRecordWriter(this.#db, run, run.startedAt);
      const known = parties.flatMap((party) => {
        records.stageCandidate(party);
        return this.#fileWithCustomer(run, context.toolName, party) ?? [];
      });
      this.#complete(run, run.startedAt);
      const candidates = this.#db.all<CustomsCandidate>(
        `SELECT public_id AS candidateId, company_name AS companyName, role, country_code AS countryCode,
           province, city, address
         FROM lead_customs_candidates WHERE run_id = ? AND status = 'pending' ORDER BY role, company_name`,
        run.id,
      );
      const mode = "confirmation_required";
      return { mode, ...receiptOf(run, context), known, candidateCount: candidates.length, candidates };
    });
  }

  #fileWithCustomer(run: Run, toolName: string, { companyName, role, countryCode }: CustomsPartyCandidate) {
    const found = this.#entities.findCompany({ name: companyName, countryCode });
    const company = found && findActiveCompany(this.#db, found.publicId);
    if (!company) return undefined;
    const candidate = this.#db.one<CandidateRow>(
      "SELECT * FROM lead_customs_candidates WHERE run_id = ? AND normalized_name = ? AND role = ?",
      run.id,
      normalizeText(companyName),
      role,
    );
    fileCustomsParty(this.#db, { ...run, toolName }, candidate, company.id, run.startedAt);
    return { companyId: company.public_id, name: company.name ?? companyName };
  }

  /** For a tool's result that cannot be read at all. Returns the id of the failed run. */
  recordFailedRun(context: LeadIngestContext, message: string): string {
    return this.#db.transaction(() => {
      const run = this.#begin(context);
      this.#fail(run.id, run.task.id, message, run.startedAt);
      return run.publicId;
    });
  }

  /** A run is "running" only within one call, so any that still is when the file is opened was cut off by a crash. */
  failInterruptedRuns(): void {
    const time = this.#now();
    this.#db.transaction(() => {
      const runs = this.#db.all<{ id: number; task_id: number }>(
        "SELECT id, task_id FROM discovery_runs WHERE status = 'running'",
      );
      for (const run of runs)
        this.#fail(run.id, run.task_id, "Interrupted before the result was stored", time);
      // Search batches can be left "running" without any run, because an earlier release could stop right after it had
      // created a batch.
      const tasks = this.#db.column<number>("SELECT id FROM lead_search_tasks WHERE status = 'running'");
      for (const taskId of tasks) this.#tasks.refreshSearchTaskCounters(taskId, time);
    });
  }

  #asRun<Result>(context: LeadIngestContext, work: (run: Run) => Result): Result {
    // Committed first, so that the search batch and the run remain even if storing the records is rolled back.
    const run = this.#db.transaction(() => this.#begin(context));
    try {
      return this.#db.transaction(() => work(run));
    } catch (error) {
      try {
        this.#db.transaction(() => this.#fail(run.id, run.task.id, messageOf(error), this.#now()));
      } catch (secondError) {
        // Only logged, so that the caller gets the first error. The next opening of the file marks the run as failed.
        log("leads", "Could not mark a run as failed:", secondError);
      }
      throw error;
    }
  }

  #begin(context: LeadIngestContext): Run {
    const startedAt = this.#now();
    const publicId = randomUUID();
    const sourceChannel = this.#sources.classify(context.toolName).key;
    const task = this.#tasks.upsertSearchTask(context, startedAt);
    const id = this.#db.insert("discovery_runs", {
      public_id: publicId,
      task_id: task.id,
      tool_name: context.toolName,
      source_channel: sourceChannel,
      query_json: safeJson(context.query),
      raw_artifact_path: context.rawArtifactPath ?? null,
      status: "running",
      started_at: startedAt,
    });
    return { id, publicId, task, sourceChannel, startedAt };
  }

  #complete(run: Run, time: number, counts: Record<string, number> = {}): void {
    // Clears the error, too: another process that has just opened the file may have marked this run as interrupted.
    const ending = { status: "completed", error_message: null, completed_at: time };
    this.#db.update("discovery_runs", run.id, { ...ending, ...counts });
    this.#tasks.refreshSearchTaskCounters(run.task.id, run.startedAt);
  }

  #fail(runId: number, taskId: number, message: string, time: number): void {
    const ending = { status: "failed", error_message: storedMessage(message), completed_at: time };
    this.#db.update("discovery_runs", runId, ending);
    this.#tasks.refreshSearchTaskCounters(taskId, time);
  }

  #writeRecords(run: Run, { companies, contacts, trades, shipping, snapshots }: LeadIngestBatch) {
    const entities = this.#entities;
    const time = run.startedAt;
    const records = new RunRecordWriter(this.#db, run, time);
    const counts = { companiesCreated: 0, companiesUpdated: 0, contactsCreated: 0, contactsUpdated: 0 };
    const affected = new Set<number>();

    const writeCompany = (facts: CompanyFacts, channels: LeadChannelCandidate[] = []) => {
      const company = entities.upsertCompany(facts, time);
      entities.upsertChannels(company.id, null, channels, time);
      affected.add(company.id);
      return company;
    };
    const writeParty = (name: string | undefined, country?: string) => {
      if (!name) return null;
      return writeCompany({ name, countryCode: customsLocationResolver.normalizeCountry(country) }).id;
    };
    const writeParties = (kind: "trade" | "shipping", record: CustomsRecord): TradeParties => {
      const importerId = writeParty(record.importerName, record.importerCountry);
      const exporterId = writeParty(record.exporterName, record.exporterCountry);
      records.insertSourceRecord(kind, record, importerId ?? exporterId);
      return { importerId, exporterId };
    };

    for (const record of companies) {
      const company = writeCompany(record, record.channels);
      counts[company.created ? "companiesCreated" : "companiesUpdated"]++;
      records.insertSourceRecord("company", record, company.id);
    }
    for (const record of contacts) {
      const company = writeCompany(record.company, record.company.channels);
      if (company.created) counts.companiesCreated++;
      const contact = entities.upsertContact(company.id, record, time);
      counts[contact.created ? "contactsCreated" : "contactsUpdated"]++;
      entities.upsertChannels(company.id, contact.id, record.channels, time);
      records.insertSourceRecord("contact", record, company.id, contact.id);
    }
    for (const record of trades) records.upsertTrade(record, writeParties("trade", record));
    for (const record of shipping) records.upsertShipping(record, writeParties("shipping", record));
    for (const snapshot of snapshots) records.insertSnapshot(writeParty(snapshot.companyName), snapshot);
    for (const companyId of affected) entities.refreshCompanyCounters(companyId, time);

    return {
      ...counts,
      sourceRecords: companies.length + contacts.length + trades.length + shipping.length,
      trades: trades.length,
      shippingRecords: shipping.length,
      snapshots: snapshots.length,
    };
  }
}

function receiptOf(run: Run, { toolName }: LeadIngestContext) {
  return { taskId: run.task.publicId, runId: run.publicId, toolName, searchedAt: run.startedAt };
}
