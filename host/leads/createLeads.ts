import { join } from "node:path";
import type { OutreachCheck } from "../../shared/leads/outreach.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { log } from "../log.ts";
import type { LeadBackupScheduler } from "./backup/LeadBackupScheduler.ts";
import type { LeadManagementService } from "./LeadManagementService.ts";

/** Opening holds up the event loop, so it waits until the window has had its first answers. */
const OPEN_DELAY_MS = 3000;

export interface Leads extends HostDomain {
  /** Opens the file if need be. After a failure every call tries again. */
  getLeadManagementService(): Promise<LeadManagementService>;
  assertAutomatedOutreachCanSend: OutreachCheck;
}

/** The customer base. A damaged file fails those who use it, and nothing else. */
export function createLeads(dataDirectory: string): Leads {
  let service: LeadManagementService | undefined;
  let backups: LeadBackupScheduler | undefined;
  /** Snapshots are the work of the process that serves the API. */
  let isServing = false;
  let opening: NodeJS.Timeout | undefined;

  async function getLeadManagementService(): Promise<LeadManagementService> {
    const [{ LeadManagementService }, { LeadBackupScheduler }] = await Promise.all([
      import("./LeadManagementService.ts"),
      import("./backup/LeadBackupScheduler.ts"),
    ]);
    service ??= new LeadManagementService(join(dataDirectory, "leads", "leads.sqlite"));
    backups ??= new LeadBackupScheduler();
    if (isServing) backups.start(service.databasePath);
    return service;
  }

  function startServing(): void {
    isServing = true;
    opening = setTimeout(() => {
      getLeadManagementService().catch((error) => log("leads", "Could not open the lead database:", error));
    }, OPEN_DELAY_MS).unref();
  }

  return {
    getLeadManagementService,
    assertAutomatedOutreachCanSend: async (conversationId, mail) =>
      (await getLeadManagementService()).assertAutomatedOutreachCanSend(conversationId, mail),
    routes: (api) => {
      api.addHook("onReady", async () => startServing());
    },
    stop: () => {
      isServing = false;
      clearTimeout(opening);
      backups?.stop();
    },
  };
}
