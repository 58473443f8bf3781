import * as routes from "../../shared/api/leads.ts";
import type { LeadCleanupRequest } from "../../shared/leads/cleanup.ts";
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
  OutreachSendMode,
} from "../../shared/leads/outreach.ts";
import type { PageRequest } from "../../shared/leads/paging.ts";
import type { LeadSearchTaskQuery } from "../../shared/leads/searchTasks.ts";
import { callSlowRoute } from "../mail/api/callSlowRoute.ts";
import { callRoute } from "../shell/api/localApi.ts";

/** Deleting a hundred thousand companies for good takes longer than the usual time limit. */
const PURGE_TIMEOUT_MS = 10 * 60_000;

/** Leaves out empty and false values, because a box that is not ticked means no filter. */
function queryString<Filter extends { query?: string }>({
  query,
  ...rest
}: Filter): routes.InQueryString<Filter> {
  const given = Object.entries({ q: query, ...rest }).filter(
    ([, value]: [string, unknown]) => value !== "" && value !== false,
  );
  return Object.fromEntries(given) as routes.InQueryString<Filter>;
}

/** A draft as the user has edited it. `seen` is the version of the stored draft that he saw. */
export type SeenDraft = OutreachDraftEdit & { seen: OutreachDraftVersion };

export const leadManagementClient = {
  getStats: () => callRoute(routes.getLeadStats, {}),
  listCompanies: (filter: CompanyQuery) => callRoute(routes.listCompanies, queryString(filter)),
  listTasks: (filter: LeadSearchTaskQuery) => callRoute(routes.listLeadTasks, queryString(filter)),
  getCompanyOverview: (companyId: string) => callRoute(routes.getCompanyOverview, { companyId }),
  listCompanyContacts: (companyId: string, filter: CompanyContactQuery) =>
    callRoute(routes.listCompanyContacts, { companyId, ...queryString(filter) }),
  listCompanyFollowups: (companyId: string, page: PageRequest) =>
    callRoute(routes.listCompanyFollowups, { companyId, ...page }),
  listCompanySources: (companyId: string, page: PageRequest) =>
    callRoute(routes.listCompanySources, { companyId, ...page }),

  createSelection: (input: LeadSelectionInput) => callRoute(routes.createLeadSelection, input),
  updateCompaniesStatus: (input: CompanyChoice & { lifecycleStatus: string }) =>
    callRoute(routes.updateCompaniesStatus, input),
  updateCompany: (companyId: string, patch: CompanyPatch) =>
    callRoute(routes.updateCompany, { companyId, ...patch }),
  addFollowup: (input: LeadFollowupInput) => callRoute(routes.addFollowup, input),

  createOutreachCampaign: (input: {
    selectionId: string;
    sendMode: OutreachSendMode;
    conversationId: string;
  }) => callRoute(routes.createOutreachCampaign, input),
  getOutreachCampaign: (campaignId: string) => callRoute(routes.getOutreachCampaign, { campaignId }),
  controlOutreachCampaign: (campaignId: string, action: OutreachCampaignAction) =>
    callRoute(routes.controlOutreachCampaign, { campaignId, action }),
  retryFailedOutreachJobs: (campaignId: string) => callRoute(routes.retryFailedOutreachJobs, { campaignId }),
  startOutreachJobs: (campaignId: string, conversationId: string) =>
    callRoute(routes.startOutreachJobs, { campaignId, conversationId }),
  failOutreachJobs: (campaignId: string, message?: string) =>
    callRoute(routes.failOutreachJobs, { campaignId, message }),
  updateOutreachDraft: (companyId: string, draft: SeenDraft) =>
    callRoute(routes.updateOutreachDraft, { companyId, ...draft }),
  sendOutreachDraft: (companyId: string, draft: SeenDraft) =>
    callSlowRoute(routes.sendOutreachDraft, { companyId, ...draft }),
  markOutreachDraftSent: (companyId: string, jobId: string) =>
    callRoute(routes.markOutreachDraftSent, { companyId, jobId }),

  previewCleanup: (staleDays: number) => callRoute(routes.previewLeadCleanup, { staleDays }),
  executeCleanup: (request: LeadCleanupRequest) => callRoute(routes.executeLeadCleanup, request),
  restoreCleanup: (jobId: string) => callRoute(routes.restoreLeadCleanup, { jobId }),
  purgeCleanup: (jobId: string) =>
    callRoute(routes.purgeLeadCleanup, { jobId }, { timeoutMs: PURGE_TIMEOUT_MS }),
};
