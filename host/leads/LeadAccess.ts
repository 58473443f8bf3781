import type { LeadDatabase } from "./LeadDatabase.ts";
import type { LeadManagementService } from "./LeadManagementService.ts";

/** Gives the lead database. The first call opens its file. */
export type GetLeads = () => Promise<LeadAccess>;

/** The operations that only read. They run at once, while changes queue up in `LeadAccess.write`. */
export type LeadReader = Pick<LeadManagementService, "previewCleanup" | "trashHistory"> & {
  readonly database: Pick<
    LeadDatabase,
    | "getCompanyOverview"
    | "getOutreachCampaign"
    | "getStats"
    | "queryCompanies"
    | "queryCompanyContacts"
    | "queryCompanyFollowups"
    | "queryCompanySources"
    | "querySearchTasks"
  >;
};

/** The customer base of the running program. Reads run at once, changes one after another. */
export class LeadAccess {
  readonly databasePath: string;
  readonly read: LeadReader;
  readonly #leads: LeadManagementService;
  readonly #onWrite: () => unknown;
  #lastWrite: Promise<unknown> = Promise.resolve();

  /** `onWrite` is called after each change. */
  constructor(leads: LeadManagementService, onWrite: () => unknown = () => {}) {
    this.databasePath = leads.databasePath;
    this.read = leads;
    this.#leads = leads;
    this.#onWrite = onWrite;
  }

  close(): void {
    this.#leads.close();
  }

  /**
   * Runs changes one after another. The agent's SQL writes from another process, and waiting inside SQLite for its lock
   * would block the whole host.
   */
  write<Result>(work: (leads: LeadManagementService) => Result | Promise<Result>): Promise<Result> {
    const result = this.#lastWrite.then(() => work(this.#leads));
    this.#lastWrite = result.then(() => this.#onWrite()).catch(() => {});
    return result;
  }
}
