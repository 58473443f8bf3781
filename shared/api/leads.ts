import type {
  ExecutedLeadCleanupJob,
  LeadCleanupJob,
  LeadCleanupPreview,
  LeadCleanupRequest,
} from "../leads/cleanup.ts";
import type {
  CompanyChoice,
  CompanyListItem,
  CompanyPatch,
  CompanyQuery,
  LeadFollowupInput,
  LeadSelection,
  LeadSelectionInput,
} from "../leads/companies.ts";
import type {
  CompanyContactItem,
  CompanyContactQuery,
  CompanyFollowupItem,
  CompanyOverview,
  CompanySourceItem,
} from "../leads/companyDetail.ts";
import type {
  OutreachCampaign,
  OutreachCampaignAction,
  OutreachDraftEdit,
  OutreachDraftVersion,
  OutreachJob,
  OutreachSendMode,
} from "../leads/outreach.ts";
import type { CursorPage, PageRequest } from "../leads/paging.ts";
import type { LeadSearchTask, LeadSearchTaskQuery } from "../leads/searchTasks.ts";
import type { LeadStats } from "../leads/stats.ts";
import { type Done, type Nothing, route } from "./route.ts";

export const CUSTOMERS_CHANGED_EVENT = "leads:changed";

/** In a query string the text to search for is called `q`. */
export type InQueryString<Filter> = Omit<Filter, "query"> & { q?: string };

/**
 * Any of the routes below may answer with this error code, when the customer database is damaged. The error's details
 * are then a `DamagedLeadFile`.
 */
export const LEAD_FILE_DAMAGED = "LEAD_FILE_DAMAGED";

export interface DamagedLeadFile {
  file: string;
  /** The path of the newest copy that was found to be intact. */
  latestCopy: string | null;
}

type OfCompany = { companyId: string };
type OfCampaign = { campaignId: string };
type OfJob = { jobId: string };
type Updated = { updated: true };

export const getLeadStats = route<Nothing, LeadStats>("GET", "/leads/stats");
export const listLeadTasks = route<InQueryString<LeadSearchTaskQuery>, CursorPage<LeadSearchTask>>(
  "GET",
  "/leads/tasks",
);
export const listCompanies = route<InQueryString<CompanyQuery>, CursorPage<CompanyListItem>>(
  "GET",
  "/leads/companies",
);

// The next four routes answer "LEAD_NOT_FOUND" for a company that was merged into another one or lies in the trash.
export const getCompanyOverview = route<OfCompany, CompanyOverview>(
  "GET",
  "/leads/companies/:companyId/overview",
);
export const listCompanyContacts = route<
  OfCompany & InQueryString<CompanyContactQuery>,
  CursorPage<CompanyContactItem>
>("GET", "/leads/companies/:companyId/contacts");
export const listCompanyFollowups = route<OfCompany & PageRequest, CursorPage<CompanyFollowupItem>>(
  "GET",
  "/leads/companies/:companyId/followups",
);
export const listCompanySources = route<OfCompany & PageRequest, CursorPage<CompanySourceItem>>(
  "GET",
  "/leads/companies/:companyId/sources",
);

export const updateCompany = route<OfCompany & CompanyPatch, Updated>("PATCH", "/leads/companies/:companyId");
/** Returns how many of the companies had another status before. */
export const updateCompaniesStatus = route<CompanyChoice & { lifecycleStatus: string }, { updated: number }>(
  "POST",
  "/leads/companies/status",
);
export const addFollowup = route<LeadFollowupInput, { id: string }>("POST", "/leads/followups");
export const createLeadSelection = route<LeadSelectionInput, LeadSelection>("POST", "/leads/selections");

export const createOutreachCampaign = route<
  { selectionId: string; sendMode: OutreachSendMode; conversationId?: string },
  OutreachCampaign
>("POST", "/leads/outreach/campaigns");
export const getOutreachCampaign = route<OfCampaign, OutreachCampaign>(
  "GET",
  "/leads/outreach/campaigns/:campaignId",
);
export const controlOutreachCampaign = route<
  OfCampaign & { action: OutreachCampaignAction },
  OutreachCampaign
>("POST", "/leads/outreach/campaigns/:campaignId/control");
export const retryFailedOutreachJobs = route<OfCampaign, OutreachCampaign>(
  "POST",
  "/leads/outreach/campaigns/:campaignId/retry-failed",
);
/** Starts all outreach jobs of the campaign that can be started, in one conversation. */
export const startOutreachJobs = route<OfCampaign & { conversationId: string }, Done>(
  "POST",
  "/leads/outreach/campaigns/:campaignId/start",
);
/** Marks the campaign's running jobs as failed. To be called when the run that worked on them has ended. */
export const failOutreachJobs = route<OfCampaign & { message?: string }, Done>(
  "POST",
  "/leads/outreach/campaigns/:campaignId/fail",
);
/** Starts a single outreach job in a conversation. */
export const startOutreachJob = route<OfJob & { conversationId: string }, OutreachJob>(
  "POST",
  "/leads/outreach/jobs/:jobId/start",
);
export const failOutreachJob = route<OfJob & { message?: string }, OutreachJob>(
  "POST",
  "/leads/outreach/jobs/:jobId/fail",
);
// With `seen`, the next two routes refuse the change if the draft was changed or sent after the user last saw it.
export const updateOutreachDraft = route<
  OfCompany & OutreachDraftEdit & { seen?: OutreachDraftVersion },
  Updated
>("PATCH", "/leads/outreach/drafts/:companyId");
/** Saves the draft, sends it from the default mailbox and marks it as sent. */
export const sendOutreachDraft = route<OfCompany & OutreachDraftEdit & { seen: OutreachDraftVersion }, Done>(
  "POST",
  "/leads/outreach/drafts/:companyId/send",
);
export const markOutreachDraftSent = route<OfCompany & OfJob, OutreachJob>(
  "POST",
  "/leads/outreach/drafts/:companyId/mark-sent",
);

export const previewLeadCleanup = route<{ staleDays?: number }, LeadCleanupPreview>(
  "GET",
  "/leads/cleanup/preview",
);
export const executeLeadCleanup = route<LeadCleanupRequest, ExecutedLeadCleanupJob>(
  "POST",
  "/leads/cleanup/execute",
);
export const restoreLeadCleanup = route<OfJob, LeadCleanupJob>("POST", "/leads/cleanup/jobs/:jobId/restore");
export const purgeLeadCleanup = route<OfJob, LeadCleanupJob>("POST", "/leads/cleanup/jobs/:jobId/purge");
