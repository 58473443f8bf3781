import type { LeadCleanupRequest } from "../../shared/leads/cleanup.ts";
import type { CompanyChoice } from "../../shared/leads/companies.ts";
import type { CustomerMails, OutreachSendRequest } from "../../shared/leads/outreach.ts";
import { messageOf } from "../api/ApiFailure.ts";
import { LeadCleanupService } from "./cleanup/LeadCleanupService.ts";
import { tickedCompanyIds } from "./companies/Selections.ts";
import { type Clock, distinctTexts } from "./database/values.ts";
import { LeadDatabase } from "./LeadDatabase.ts";
import { LeadOutreachSendPolicy, sendsDraft } from "./outreach/LeadOutreachSendPolicy.ts";

/** How much one call of the agent may throw away. */
const AGENT_TRASH_LIMIT = 2000;

/** The database, the trash, and what needs both or a policy. The rest of the host gets them through `LeadAccess`. */
export class LeadManagementService {
  readonly databasePath: string;
  readonly database: LeadDatabase;
  readonly #cleanup: LeadCleanupService;
  readonly #sendPolicy = new LeadOutreachSendPolicy();

  constructor(databasePath: string, now: Clock = Date.now) {
    this.database = new LeadDatabase(databasePath, now);
    this.databasePath = this.database.databasePath;
    this.#cleanup = new LeadCleanupService(this.databasePath, now);
  }

  close(): void {
    this.#cleanup.close();
    this.database.close();
  }

  /** A refusal hands the job's unsent draft to the user. In a conversation without a job every mail passes. */
  admitMail(
    conversationId: string,
    mail: OutreachSendRequest,
    isAutomatic: boolean,
    hasReadOnPage: (conversationId: string, address: string) => boolean,
  ): Awaited<ReturnType<CustomerMails["admit"]>> {
    const context = this.database.getOutreachSendContext(conversationId, mail.recipients);
    if (!context) return undefined;
    const { jobId, companyId, draftStatus, draftSentAt } = context;
    const draft = sendsDraft(context, mail)
      ? { jobId, companyId, sendKey: this.database.outreachSendKey(jobId) }
      : undefined;
    if (draft && draftStatus !== "draft" && draftSentAt !== null)
      return { draft, sent: { sentAt: draftSentAt, isUnconfirmed: draftStatus === "unconfirmed" } };
    if (!isAutomatic) return draft && { draft };
    try {
      // A model calls an address verified that it has only guessed.
      const { recipientEmail } = context;
      const recipientVerified =
        context.recipientVerified &&
        recipientEmail !== null &&
        hasReadOnPage(conversationId, recipientEmail.trim());
      this.#sendPolicy.assertAllowed({ ...context, recipientVerified }, mail);
      return draft && { draft };
    } catch (refusal) {
      if (draftStatus === "draft") {
        this.database.markOutreachNeedsReviewByConversation(
          conversationId,
          mail.recipients,
          messageOf(refusal),
        );
      }
      throw refusal;
    }
  }

  updateCompaniesStatus(lifecycleStatus: string, choice: CompanyChoice): number {
    const { companyQuery, excludedCompanyIds } = choice;
    let ids = tickedCompanyIds(choice);
    if (ids.length === 0 && companyQuery)
      ids = this.database.queryCompanyIds(companyQuery, excludedCompanyIds);
    return this.database.updateCompaniesStatus(lifecycleStatus, ids);
  }

  previewCleanup(staleDays?: number) {
    return this.#cleanup.preview(staleDays);
  }

  /** Here a query wins over ticked ids, and the exclusions belong to the query alone. */
  executeCleanup(request: LeadCleanupRequest) {
    const { rules, companyQuery, excludedCompanyIds } = request;
    if (!rules.includes("selected") || !companyQuery) return this.#cleanup.execute(request);
    const companyIds = this.database.queryCompanyIds(companyQuery, excludedCompanyIds);
    return this.#cleanup.execute({ ...request, companyIds });
  }

  /** For the agent: limited, and never an empty job. */
  trashCompaniesByPublicIds(publicIds: unknown[]) {
    const ids = distinctTexts(publicIds);
    if (ids.length > AGENT_TRASH_LIMIT) {
      throw new Error(`单次回收不能超过 ${AGENT_TRASH_LIMIT} 家（当前 ${ids.length} 家），请分批执行`);
    }
    const companyIds = this.database.filterActiveCompanyPublicIds(ids);
    if (companyIds.length === 0) throw new Error("未找到可回收的公司：标识不存在、已合并或已在回收站");
    return this.#cleanup.execute({ rules: ["selected"], companyIds });
  }

  restoreCleanup(jobId: string) {
    return this.#cleanup.restore(jobId);
  }

  purgeCleanup(jobId: string) {
    return this.#cleanup.purge(jobId);
  }

  trashHistory(limit?: number) {
    return this.#cleanup.history(limit);
  }
}
