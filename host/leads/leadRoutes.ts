/*
 * Registers the HTTP routes for leads on a Fastify instance and translates loose request values
 * into calls on the lead database and its services. A request obtains its `LeadAccess` from
 * `getLeads` and is then answered from the reader, inside `access.write`, or, for sending a draft,
 * with the whole access. Handlers convert and check their input first, and where they recognise a
 * missing record they raise a 404. What a handler throws passes through `explainDamage` and then
 * `failingAs`, which gets the route's failure code and optional status.
 */
import type { FastifyInstance } from "fastify";
import * as routes from "../../shared/api/leads.ts";
import type { ApiRoute } from "../../shared/api/route.ts";
import { isRecord } from "../../shared/isRecord.ts";
import type { CompanyChoice, CompanyPatch } from "../../shared/leads/companies.ts";
import { isLifecycleStatus } from "../../shared/leads/lifecycle.ts";
import type { MailedDraft, OutreachDraftEdit, OutreachDraftVersion } from "../../shared/leads/outreach.ts";
import { givenText, ifText } from "../../shared/looseValues.ts";
import type { MailSendInput, MailSendResult } from "../../shared/mail.ts";
import { ApiFailure, failingAs, messageOf } from "../api/ApiFailure.ts";
import { handle, type Untrusted } from "../api/handle.ts";
import { explainDamage } from "./backup/explainDamage.ts";
import type { GetLeads, LeadAccess, LeadReader } from "./LeadAccess.ts";
import type { LeadDatabase } from "./LeadDatabase.ts";
import type { LeadManagementService } from "./LeadManagementService.ts";
import {
  invalid,
  number,
  parseCompanyChoice,
  parseCompanyFilter,
  parsePage,
  parseStringArray,
  required,
} from "./routeInput.ts";

/**
 * The rule names that a cleanup request may contain. Other names are dropped before the cleanup
 * runs. "selected" is special: it also needs a choice of companies.
 */
const CLEANUP_RULES = ["duplicates", "empty", "unreachable", "stale", "emptyTasks", "selected"];
/**
 * `as const` keeps the three literals, so that `find` in the control route yields one of them and
 * not just a string.
 */
const CAMPAIGN_ACTIONS = ["pause", "resume", "cancel"] as const;

/**
 * Sends a mail from the user's default mailbox. If it has already left earlier, `duplicate` is set, and `notice` is an
 * error that says when.
 */
export type SendMail = (order: {
  mail: MailSendInput;
  draft: MailedDraft;
}) => Promise<Pick<MailSendResult, "duplicate"> & { notice?: Error }>;

/**
 * `NoInfer` makes the route alone decide the type of the answer. Without it, the handler's return
 * value would take part in the inference, and a wrong shape could go unnoticed by the compiler.
 */
type Serve<Leads> = <Input, Answer>(
  route: ApiRoute<Input, Answer>,
  failure: [code: string, status?: number],
  answer: (input: Untrusted<Input>, leads: Leads) => NoInfer<Answer> | Promise<NoInfer<Answer>>,
) => void;

export function registerLeadRoutes(api: FastifyInstance, getLeads: GetLeads, sendMail: SendMail): void {
  // `use` decides which view of the access a handler works on. The wrapping around it is the same
  // for reading, changing and sending.
  const serveWith =
    <Leads>(use: (access: LeadAccess, work: (leads: Leads) => unknown) => unknown): Serve<Leads> =>
    (route, [code, status], answer) =>
      handle(api, route, (input) =>
        failingAs(
          code,
          async () => {
            // The access is fetched within `failingAs`, so a failure to obtain it is also reported
            // under the route's code.
            const access = await getLeads();
            try {
              // The `await` is needed here. If the promise were returned as it is, its rejection
              // would bypass the `catch` below and `explainDamage` would not see it.
              return (await use(access, (leads) => answer(input, leads))) as ReturnType<typeof answer>;
            } catch (error) {
              throw explainDamage(access.databasePath, error);
            }
          },
          status,
        ),
      );
  const read = serveWith<LeadReader>((access, work) => work(access.read));
  // The whole handler runs as the callback of `write`, so its checks and its changes belong to the
  // same write call.
  const change = serveWith<LeadManagementService>((access, work) => access.write(work));
  serveLists(read);
  serveEdits(change);
  serveOutreach(read, change);
  // Sending gets the whole access because it writes first and then waits for the mail outside that
  // write.
  serveSending(
    serveWith<LeadAccess>((access, work) => work(access)),
    sendMail,
  );
  serveCleanup(read, change);
}

function serveLists(serve: Serve<LeadReader>): void {
  serve(routes.getLeadStats, ["LEAD_STATS_FAILED"], (_, { database }) => database.getStats());
  serve(routes.listLeadTasks, ["LEAD_TASK_QUERY_FAILED"], (input, { database }) =>
    database.querySearchTasks({
      query: ifText(input.q),
      source: ifText(input.source),
      toolName: ifText(input.toolName),
      region: ifText(input.region),
      startedFrom: number(input.startedFrom),
      startedTo: number(input.startedTo),
      ...parsePage(input),
    }),
  );
  // The request calls the search text `q`, while the filter parser reads it as `query`. The other
  // filters pass under their own names.
  serve(routes.listCompanies, ["LEAD_QUERY_FAILED"], (input, { database }) =>
    database.queryCompanies({ ...parseCompanyFilter({ ...input, query: input.q }), ...parsePage(input) }),
  );
  // A null or undefined overview means that the company does not exist. The other company lists
  // below follow the same rule, so an empty list must not be reported as null.
  serve(
    routes.getCompanyOverview,
    ["LEAD_OVERVIEW_FAILED"],
    ({ companyId }, { database }) => database.getCompanyOverview(String(companyId)) ?? noCompany(),
  );
  serve(routes.listCompanyContacts, ["LEAD_CONTACTS_FAILED"], (input, { database }) => {
    // The flag arrives as text. Exactly "true" turns the filter on; a missing value or "1" leaves
    // it off.
    const query = { query: ifText(input.q), hasEmail: input.hasEmail === "true", ...parsePage(input) };
    return database.queryCompanyContacts(String(input.companyId), query) ?? noCompany();
  });
  serve(
    routes.listCompanyFollowups,
    ["LEAD_FOLLOWUPS_FAILED"],
    ({ companyId, limit, cursor }, { database }) =>
      database.queryCompanyFollowups(String(companyId), number(limit), ifText(cursor)) ?? noCompany(),
  );
  serve(
    routes.listCompanySources,
    ["LEAD_SOURCES_FAILED"],
    ({ companyId, limit, cursor }, { database }) =>
      database.queryCompanySources(String(companyId), number(limit), ifText(cursor)) ?? noCompany(),
  );
}

function serveEdits(serve: Serve<LeadManagementService>): void {
  // The choice is parsed and checked against the database before the selection is created.
  // `taskId` and `title` come after the spread, so they would win over fields of the same name.
  serve(routes.createLeadSelection, ["LEAD_SELECTION_CREATE_FAILED"], (input, { database }) =>
    database.createSelection({
      ...chosenCompanies(input, database),
      taskId: ifText(input.taskId),
      title: ifText(input.title),
    }),
  );
  // `companyId` is split off so that it names the row and is not part of the patch. A falsy result
  // covers both an unknown company and a patch without effect, hence the combined code.
  serve(routes.updateCompany, ["LEAD_UPDATE_FAILED"], ({ companyId, ...patch }, { database }) =>
    database.updateCompany(String(companyId), patch as CompanyPatch)
      ? { updated: true as const }
      : notFound("LEAD_NOT_FOUND_OR_UNCHANGED", "Company not found or no supported fields supplied"),
  );
  serve(routes.updateCompaniesStatus, ["LEAD_STATUS_UPDATE_FAILED", 400], (input, leads) => {
    const status = givenText(input.lifecycleStatus);
    // This check comes before the companies are read, so a wrong status fails without a query.
    if (!isLifecycleStatus(status)) throw invalid("Invalid lifecycle status");
    return { updated: leads.updateCompaniesStatus(status, chosenCompanies(input, leads.database)) };
  });
  serve(routes.addFollowup, ["FOLLOWUP_CREATE_FAILED"], (input, { database }) => {
    const [companyId, activityType, summary] = [input.companyId, input.activityType, input.summary].map(
      givenText,
    );
    // An empty text counts as missing too, because the test is for falsy values.
    if (!companyId || !activityType || !summary)
      throw invalid("companyId, activityType and summary are required");
    const followup = {
      companyId,
      activityType,
      summary,
      contactId: givenText(input.contactId),
      direction: givenText(input.direction),
      result: givenText(input.result),
      nextAction: givenText(input.nextAction),
      occurredAt: number(input.occurredAt),
      nextFollowupAt: number(input.nextFollowupAt),
    };
    return { id: missingAs("LEAD_NOT_FOUND", "Company not found", () => database.addFollowup(followup)) };
  });
}

/**
 * Stored as the reason of a failed outreach job when the request gives none.
 */
const NO_RESULT = "后台开发未生成结构化结果";

function serveOutreach(read: Serve<LeadReader>, serve: Serve<LeadManagementService>): void {
  // Any value other than "auto_send_safe", even a missing or misspelt one, falls back to
  // "review_first". Automatic sending thus has to be asked for explicitly.
  serve(routes.createOutreachCampaign, ["LEAD_OUTREACH_CREATE_FAILED", 400], (input, { database }) =>
    database.createOutreachCampaign(
      required(input.selectionId, "selectionId"),
      input.sendMode === "auto_send_safe" ? "auto_send_safe" : "review_first",
      givenText(input.conversationId),
    ),
  );
  read(
    routes.getOutreachCampaign,
    ["LEAD_OUTREACH_QUERY_FAILED"],
    ({ campaignId }, { database }) =>
      database.getOutreachCampaign(String(campaignId)) ??
      notFound("LEAD_OUTREACH_NOT_FOUND", "Campaign not found"),
  );
  serve(routes.controlOutreachCampaign, ["LEAD_OUTREACH_CONTROL_FAILED", 409], (input, { database }) => {
    // Returning the element of the list, not the input, gives `action` the narrow type that the
    // database call needs.
    const action = CAMPAIGN_ACTIONS.find((known) => known === input.action);
    if (!action) throw invalid("action must be pause, resume or cancel");
    return database.updateOutreachCampaignStatus(String(input.campaignId), action);
  });
  serve(routes.retryFailedOutreachJobs, ["LEAD_OUTREACH_RETRY_FAILED", 409], ({ campaignId }, { database }) =>
    database.retryFailedOutreachJobs(String(campaignId)),
  );
  serve(routes.startOutreachJobs, ["LEAD_OUTREACH_START_FAILED", 409], (input, { database }) => {
    database.startOutreachJobs(String(input.campaignId), required(input.conversationId, "conversationId"));
    return { ok: true } as const;
  });
  serve(
    routes.failOutreachJobs,
    ["LEAD_OUTREACH_FAIL_FAILED", 409],
    ({ campaignId, message }, { database }) => {
      // `||` instead of `??` replaces an empty message as well.
      database.failOutreachJobs(String(campaignId), ifText(message) || NO_RESULT);
      return { ok: true } as const;
    },
  );
  serve(routes.startOutreachJob, ["LEAD_OUTREACH_START_FAILED", 409], (input, { database }) =>
    database.startOutreachJob(String(input.jobId), required(input.conversationId, "conversationId")),
  );
  serve(routes.failOutreachJob, ["LEAD_OUTREACH_FAIL_FAILED", 409], ({ jobId, message }, { database }) =>
    database.failOutreachJob(String(jobId), ifText(message) || NO_RESULT),
  );
  serve(routes.updateOutreachDraft, ["LEAD_OUTREACH_DRAFT_UPDATE_FAILED", 400], (input, { database }) => {
    // `seen` may be absent when a draft is merely saved. The send route below insists on it.
    saveDraft(database, String(input.companyId), parseDraft(input), seenDraft(input.seen));
    return { updated: true as const };
  });
  serve(routes.markOutreachDraftSent, ["LEAD_OUTREACH_MARK_SENT_FAILED", 409], (input, { database }) =>
    database.markOutreachSent(required(input.jobId, "jobId"), String(input.companyId)),
  );
}

/**
 * The host saves and sends a draft in one request, because the page may be closed in between. The mail of a draft is
 * sent only once: if the user and the agent send it at the same time, the later one is told that it has already left.
 */
function serveSending(serve: Serve<LeadAccess>, sendMail: SendMail): void {
  serve(routes.sendOutreachDraft, ["LEAD_OUTREACH_SEND_FAILED", 400], async (input, leads) => {
    const companyId = String(input.companyId);
    const draft = parseDraft(input);
    // `parseDraft` allows a draft without a recipient, but a mail needs one. This and the check of
    // `seen` precede the write, so a refused request changes nothing.
    const to = required(draft.recipientEmail, "recipientEmail");
    const seen = seenDraft(input.seen);
    if (!seen) throw invalid("seen is required");
    // Saving and reading the key share one write call. If the draft is not found, `saveDraft`
    // throws, and neither a key is read nor a mail sent.
    const sendKey = await leads.write(({ database }) => {
      saveDraft(database, companyId, draft, seen);
      return database.outreachSendKey(seen.jobId);
    });
    // The mail is built from the same `draft` that was just saved, so the stored text and the sent
    // text agree.
    const { duplicate, notice } = await sendMail({
      mail: { to: [to], subject: draft.subject, text: draft.body },
      draft: { jobId: seen.jobId, companyId, sendKey },
    });
    // The edit is already saved when this error is thrown. A duplicate without a notice is
    // answered like a normal success.
    if (duplicate && notice) throw notice;
    return { ok: true as const };
  });
}

function parseDraft(input: Untrusted<OutreachDraftEdit>): OutreachDraftEdit {
  const [subject, body] = [givenText(input.subject), givenText(input.body)];
  if (!subject || !body) throw invalid("subject and body are required");
  // Missing recipient fields become null, not undefined, so the edit states explicitly that there
  // is none.
  const recipientName = givenText(input.recipientName) ?? null;
  const recipientEmail = givenText(input.recipientEmail) ?? null;
  return { recipientName, recipientEmail, subject, body };
}

function seenDraft(seen: unknown): OutreachDraftVersion | undefined {
  // A value that is not a record is treated as if no version had been given.
  return isRecord(seen) ? (seen as unknown as OutreachDraftVersion) : undefined;
}

function saveDraft(
  database: LeadDatabase,
  companyId: string,
  draft: OutreachDraftEdit,
  seen: OutreachDraftVersion | undefined,
): void {
  if (!database.updateOutreachDraft(companyId, draft, seen))
    notFound("LEAD_OUTREACH_DRAFT_NOT_FOUND", "Draft not found");
}

/** Reads which companies the user chose. Fails if his filter now finds another number of them than he saw. */
function chosenCompanies(
  input: Untrusted<CompanyChoice>,
  database: LeadDatabase,
  purpose?: string,
): CompanyChoice {
  const choice = parseCompanyChoice(input, purpose);
  // The result is not used: a mismatch must throw, which ends the request before the caller
  // changes anything.
  database.checkStillMatches(choice);
  return choice;
}

function serveCleanup(read: Serve<LeadReader>, serve: Serve<LeadManagementService>): void {
  const ofJob = <Job>(work: () => Job) => missingAs("LEAD_CLEANUP_NOT_FOUND", "Cleanup job not found", work);
  read(routes.previewLeadCleanup, ["LEAD_CLEANUP_PREVIEW_FAILED"], ({ staleDays }, leads) =>
    leads.previewCleanup(number(staleDays)),
  );
  serve(routes.executeLeadCleanup, ["LEAD_CLEANUP_EXECUTE_FAILED"], (input, leads) => {
    // For example, ["empty", "foo"] runs as ["empty"], while ["foo"] leaves nothing and is
    // refused.
    const rules = parseStringArray(input.rules)?.filter((rule) => CLEANUP_RULES.includes(rule));
    if (!rules?.length) throw invalid("At least one valid cleanup rule is required");
    // Without "selected", companies named in the request are ignored and the other rules run
    // without a choice.
    const choice = rules.includes("selected")
      ? chosenCompanies(input, leads.database, " for selected cleanup")
      : {};
    return leads.executeCleanup({ rules, staleDays: number(input.staleDays), ...choice });
  });
  serve(routes.restoreLeadCleanup, ["LEAD_CLEANUP_RESTORE_FAILED"], ({ jobId }, leads) =>
    ofJob(() => leads.restoreCleanup(String(jobId))),
  );
  serve(routes.purgeLeadCleanup, ["LEAD_CLEANUP_PURGE_FAILED"], ({ jobId }, leads) =>
    ofJob(() => leads.purgeCleanup(String(jobId))),
  );
}

/**
 * The return type `never` lets callers write `?? notFound(...)` without widening the type of the
 * answer.
 */
function notFound(code: string, message: string): never {
  throw new ApiFailure(code, message, 404);
}

function noCompany(): never {
  return notFound("LEAD_NOT_FOUND", "Company not found");
}

/** The database reports a missing record by throwing an error with exactly this `message`. The page then gets a 404. */
function missingAs<Result>(code: string, message: string, work: () => Result): Result {
  try {
    // `work` has to throw synchronously to be caught here; the rejection of a returned promise
    // would pass by.
    return work();
  } catch (error) {
    // The comparison is exact. If the wording in the database changes, the error is rethrown and
    // no longer becomes a 404.
    if (messageOf(error) === message) notFound(code, message);
    throw error;
  }
}
