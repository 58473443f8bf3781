import type { LeadDatabase } from "./LeadDatabase.ts";
import type { LeadManagementService } from "./LeadManagementService.ts";

/** Opens the file at the first call. */
export type GetLeads = () => Promise<LeadAccess>;

/** All that changes no row. */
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

/** The customer base of the running program: anybody reads, and every change takes its turn. */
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

  /** The agent's SQL writes from another process, and waiting for its lock inside SQLite would hold up the whole host. */
  write<Result>(work: (leads: LeadManagementService) => Result | Promise<Result>): Promise<Result> {
    const result = this.#lastWrite.then(() => work(this.#leads));
    this.#lastWrite = result.then(() => this.#onWrite()).catch(() => {});
    return result;
  }
}
