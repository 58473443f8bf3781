import { mkdirSync } from "node:fs";
import { dirname, resolve } from "node:path";
import type {
  CompanyChoice,
  CompanyPatch,
  CompanyQuery,
  LeadFollowupInput,
  LeadSelectionInput,
} from "../../shared/leads/companies.ts";
import type { CompanyContactQuery } from "../../shared/leads/companyDetail.ts";
import type {
  OutreachCampaignAction,
  OutreachDraftEdit,
  OutreachDraftVersion,
  OutreachResult,
  OutreachSendMode,
} from "../../shared/leads/outreach.ts";
import type { LeadSearchTaskQuery } from "../../shared/leads/searchTasks.ts";
import { CompanyDetails } from "./companies/CompanyDetails.ts";
import { CompanyEdits } from "./companies/CompanyEdits.ts";
import { CompanyFilter } from "./companies/CompanyFilter.ts";
import { CompanyList } from "./companies/CompanyList.ts";
import { readLeadStats } from "./companies/readLeadStats.ts";
import { SearchTaskList } from "./companies/SearchTaskList.ts";
import { Selections } from "./companies/Selections.ts";
import { type CachedStatementDatabase, openLeadConnection } from "./database/CachedStatementDatabase.ts";
import type { Clock } from "./database/values.ts";
import { LeadIngestion } from "./ingest/LeadIngestion.ts";
import type { CustomsPartyCandidate, LeadIngestBatch, LeadIngestContext } from "./ingest/records.ts";
import { migrate } from "./migrations/migrate.ts";
import { OutreachCampaigns } from "./outreach/OutreachCampaigns.ts";
import { OutreachJobs } from "./outreach/OutreachJobs.ts";

/**
 * The open database of companies and contacts, brought up to date. Each operation is synchronous and happens completely
 * or not at all. Its rules are explained at the class that carries it out, such as `CompanyEdits`.
 */
export class LeadDatabase {
  readonly databasePath: string;
  readonly db: CachedStatementDatabase;
  readonly #now: Clock;
  readonly #ingestion: LeadIngestion;
  readonly #companies: CompanyList;
  readonly #details: CompanyDetails;
  readonly #searchTasks: SearchTaskList;
  readonly #edits: CompanyEdits;
  readonly #selections: Selections;
  readonly #campaigns: OutreachCampaigns;
  readonly #jobs: OutreachJobs;

  constructor(databasePath: string, now: Clock = Date.now) {
    this.databasePath = resolve(databasePath);
    mkdirSync(dirname(this.databasePath), { recursive: true });
    const db = openLeadConnection(this.databasePath);
    try {
      migrate(db, now);
    } catch (error) {
      // The file may be damaged, and Windows lets nobody replace it while it is open.
      db.close();
      throw error;
    }
    db.clearStatements();
    const filter = new CompanyFilter(db, now);
    this.db = db;
    this.#now = now;
    this.#ingestion = new LeadIngestion(db, now);
    this.#companies = new CompanyList(db, filter);
    this.#details = new CompanyDetails(db, this.#companies);
    this.#searchTasks = new SearchTaskList(db);
    this.#edits = new CompanyEdits(db, now);
    this.#selections = new Selections(db, filter, now);
    this.#campaigns = new OutreachCampaigns(db, now);
    this.#jobs = new OutreachJobs(db, now);
  }

  close(): void {
    this.db.close();
  }

  ingest(context: LeadIngestContext, batch: LeadIngestBatch) {
    return this.#ingestion.ingest(context, batch);
  }

  stageCustomsCandidates(context: LeadIngestContext, parties: CustomsPartyCandidate[]) {
    return this.#ingestion.stageCustomsCandidates(context, parties);
  }

  recordFailedRun(context: LeadIngestContext, message: string) {
    return this.#ingestion.recordFailedRun(context, message);
  }

  queryCompanies(query: CompanyQuery = {}) {
    return this.#companies.queryCompanies(query);
  }

  queryCompanyIds(query: CompanyQuery, excludedIds?: string[]) {
    return this.#companies.queryCompanyIds(query, excludedIds);
  }

  checkStillMatches(choice: CompanyChoice) {
    this.#companies.checkStillMatches(choice);
  }

  filterActiveCompanyPublicIds(companyIds: string[]) {
    return this.#companies.filterActiveCompanyPublicIds(companyIds);
  }

  getCompanyOverview(companyId: string) {
    return this.#details.getCompanyOverview(companyId);
  }

  queryCompanyContacts(companyId: string, query: CompanyContactQuery = {}) {
    return this.#details.queryCompanyContacts(companyId, query);
  }

  queryCompanyFollowups(companyId: string, limit?: number, cursor?: string) {
    return this.#details.queryCompanyFollowups(companyId, { limit, cursor });
  }

  queryCompanySources(companyId: string, limit?: number, cursor?: string) {
    return this.#details.queryCompanySources(companyId, { limit, cursor });
  }

  querySearchTasks(query: LeadSearchTaskQuery = {}) {
    return this.#searchTasks.querySearchTasks(query);
  }

  getStats() {
    return readLeadStats(this.db, this.#now());
  }

  updateCompany(companyId: string, patch: CompanyPatch) {
    return this.#edits.updateCompany(companyId, patch);
  }

  addFollowup(input: LeadFollowupInput) {
    return this.db.transaction(() => this.#edits.writeFollowup(input));
  }

  updateCompaniesStatus(lifecycleStatus: string, companyIds: string[]) {
    return this.#edits.updateCompaniesStatus(lifecycleStatus, companyIds);
  }

  createSelection(input: LeadSelectionInput) {
    return this.#selections.createSelection(input);
  }

  createOutreachCampaign(selectionId: string, sendMode: OutreachSendMode, conversationId?: string) {
    return this.#campaigns.create(selectionId, sendMode, conversationId);
  }

  getOutreachCampaign(campaignId: string) {
    return this.#campaigns.get(campaignId);
  }

  updateOutreachCampaignStatus(campaignId: string, action: OutreachCampaignAction) {
    return this.#campaigns.apply(campaignId, action);
  }

  retryFailedOutreachJobs(campaignId: string) {
    return this.#campaigns.apply(campaignId, "retry");
  }

  getOutreachJob(jobId: string) {
    return this.#jobs.get(jobId);
  }

  startOutreachJob(jobId: string, conversationId: string) {
    return this.#jobs.start(jobId, conversationId);
  }

  startOutreachJobs(campaignId: string, conversationId: string) {
    this.#jobs.startAll(campaignId, conversationId);
  }

  failOutreachJobs(campaignId: string, message: string) {
    this.#jobs.failAll(campaignId, message);
  }

  failOutreachJob(jobId: string, message: string) {
    return this.#jobs.fail(jobId, message);
  }

  failInterruptedOutreachJobs() {
    this.#jobs.failInterrupted();
  }

  saveOutreachResult(result: OutreachResult, conversationId?: string) {
    return this.#jobs.saveResult(result, conversationId);
  }

  noteOutreachSent(jobId: string, companyId: string, isUnconfirmed?: boolean) {
    return this.#jobs.noteSent(jobId, companyId, isUnconfirmed);
  }

  markOutreachSent(jobId: string, companyId: string) {
    return this.#jobs.markSent(jobId, companyId);
  }

  updateOutreachDraft(companyId: string, edit: OutreachDraftEdit, seen?: OutreachDraftVersion) {
    return this.#jobs.updateDraft(companyId, edit, seen);
  }

  outreachSendKey(jobId: string) {
    return this.#jobs.sendKey(jobId);
  }

  tellOfOutreachDraftEdit(jobId: string) {
    return this.#jobs.tellOfEdit(jobId, "send");
  }

  getOutreachSendContext(conversationId: string, recipients: string[]) {
    return this.#jobs.getSendContext(conversationId, recipients);
  }

  markOutreachNeedsReviewByConversation(conversationId: string, recipients: string[], reason: string) {
    this.#jobs.markNeedsReview(conversationId, recipients, reason);
  }
}
