import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import type { OutreachCheck } from "../../shared/leads/outreach.ts";
import type { MailSendInput, MailSendResult } from "../../shared/mail.ts";
import type { BackendToolProviderEntry } from "../agent/tools/BackendToolSpec.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import type { ConversationFolders } from "../conversations/ConversationFolders.ts";
import { firstScreenAtRest } from "../window/firstScreenAtRest.ts";
import type { MailServiceContext } from "./createMailService.ts";
import { JovSettingsFile } from "./jov/JovSettingsFile.ts";
import { registerJovMailRoutes } from "./jov/jovRoutes.ts";
import { MailRuntime } from "./MailRuntime.ts";
import { registerMailRoutes } from "./mailRoutes.ts";

interface MailContext extends MailServiceContext {
  homeStateDirectory: string;
  window: AppWindow | undefined;
  folders: ConversationFolders;
  /** The cloud mail service, where this installation has one. */
  jovAddress: string | undefined;
  fetch: typeof fetch;
  /** Asked before the agent sends a mail. */
  checkOutreach: OutreachCheck;
}

export interface Mail extends HostDomain {
  toolProviders: BackendToolProviderEntry[];
  send(mail: MailSendInput): Promise<MailSendResult>;
  /** Of the mailboxes for which the user has entered a code; the agent can add others. */
  ownAddresses(): Promise<string[]>;
}

/** The user's own mailboxes, and the cloud mail service. */
export function createMail(context: MailContext): Mail {
  const { window, folders, checkOutreach, fetch, publish } = context;
  const stopping = new AbortController();
  const runtime = new MailRuntime(context);
  const settings = new JovSettingsFile(context.homeStateDirectory);
  return {
    routes(api) {
      // Only a host that serves the API has mailboxes: a second process beside it would write the same files, and
      // tell of each mail again.
      runtime.initialize();
      registerMailRoutes(api, runtime);
      registerJovMailRoutes(api, { baseUrl: context.jovAddress, fetch, settings });
    },
    send: async (mail) => (await runtime.get()).send(mail),
    ownAddresses: async () => {
      const accounts = (await runtime.get()).listAccounts();
      return accounts.filter(({ hasCredential }) => hasCredential).map(({ email }) => email.toLowerCase());
    },
    toolProviders: [
      {
        group: "mail",
        provider: async (run) =>
          (await import("./tools/mailTools.ts")).createMailTools(run, {
            runtime,
            folders,
            checkOutreach,
            publish,
          }),
      },
      {
        group: "jov-mail",
        provider: async (run) =>
          (await import("./tools/jovMailTools.ts")).createJovMailTools(run, {
            runtime,
            settings,
            fetch,
            checkOutreach,
            publish,
          }),
      },
    ],
    /** Mail libraries and a first look into every inbox would hold up the window's first screen. */
    async start() {
      try {
        if (window) await firstScreenAtRest(window, stopping.signal);
        runtime.watchInboxes();
      } catch {
        // The program ends.
      }
    },
    stop() {
      stopping.abort();
      return runtime.stop();
    },
  };
}
