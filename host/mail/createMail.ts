import { join } from "node:path";
import type { AppWindow } from "../../desktop/window/AppWindow.ts";
import { isRecord } from "../../shared/isRecord.ts";
import type { MailMessageKey } from "../../shared/mail.ts";
import type { Mailboxes } from "../agent/permissions/NewPeople.ts";
import type { BackendToolProviderEntry } from "../agent/tools/BackendToolSpec.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import type { ConversationFolders } from "../conversations/ConversationFolders.ts";
import type { GuardedFiles } from "../storage/GuardedFiles.ts";
import { firstScreenAtRest } from "../window/firstScreenAtRest.ts";
import type { MailServiceContext } from "./createMailService.ts";
import { JovSettingsFile } from "./jov/JovSettingsFile.ts";
import { registerJovMailRoutes } from "./jov/jovRoutes.ts";
import { MailRuntime } from "./MailRuntime.ts";
import { registerMailRoutes } from "./mailRoutes.ts";
import type { MailOrder, MailOutcome } from "./outbox/Outbox.ts";
import { appendTextSignature } from "./signature/appendSignature.ts";

interface MailContext extends MailServiceContext {
  homeStateDirectory: string;
  window: AppWindow | undefined;
  guardedFiles: GuardedFiles;
  folders: ConversationFolders;
  /** The address of the cloud mail service, if this installation has one. */
  jovAddress: string | undefined;
  fetch: typeof fetch;
}

export interface Mail extends HostDomain {
  toolProviders: BackendToolProviderEntry[];
  /** All mails of the program are sent through this. */
  send(order: MailOrder): Promise<MailOutcome>;
  /**
   * Finds out, for instance, whether the user has ever written to the recipients of a mail. If not, he is asked before
   * the agent sends it.
   */
  mailboxes: Mailboxes;
}

/** The user's own mailboxes, and the cloud mail service. */
export function createMail(context: MailContext): Mail {
  const { window, folders, fetch, dataDirectory, guardedFiles } = context;
  const stopping = new AbortController();
  const runtime = new MailRuntime(context);
  const settings = new JovSettingsFile(context.homeStateDirectory);
  return {
    routes(api) {
      guardedFiles.add("mailboxes", join(dataDirectory, "mail-accounts.json"), hasAccounts);
      guardedFiles.add("signature", join(dataDirectory, "mail-preferences.json"), isRecord);
      // Only a host that serves the API opens the mailboxes. A second host process would write the same files, and
      // notify the user of each new mail once more.
      runtime.initialize();
      registerMailRoutes(api, runtime);
      registerJovMailRoutes(api, { baseUrl: context.jovAddress, fetch, settings });
    },
    send: async (order) => (await runtime.get()).outbox.send(order),
    mailboxes: {
      // Only the addresses for which the user has entered a credential, because the agent can add other accounts.
      async ownAddresses() {
        const { accounts } = await runtime.get();
        return accounts
          .listAccounts()
          .filter(({ hasCredential }) => hasCredential)
          .map(({ email }) => email.toLowerCase());
      },
      neverWritten: async (addresses) => (await runtime.get()).sender.neverWritten(addresses),
      async peopleIn(mail) {
        const { uid, ...folder } = mail as MailMessageKey;
        const { from, replyTo = [], to, cc } = await (await runtime.get()).reader.getMessage(folder, uid);
        return [from, replyTo, to, cc].flat().map(({ address }) => address.toLowerCase());
      },
      async wordsOf({ text, html }) {
        const { wellFormed } = await import("./outbox/wellFormed.ts");
        // If a mail has HTML, mail programs show that instead of the text.
        const bodies = html ? { html } : { text };
        const { text: words = "" } = await wellFormed({ to: [], subject: "", ...bodies });
        // The user is asked about the mail as it will be sent, so with his signature. Without it, he would tell the
        // agent to sign the mail.
        return appendTextSignature(words, (await runtime.get()).preferences.get().signature);
      },
    },
    toolProviders: [
      {
        group: "mail",
        provider: async (run) =>
          (await import("./tools/mailTools.ts")).createMailTools(run, { runtime, folders, dataDirectory }),
      },
      {
        group: "jov-mail",
        provider: async (run) =>
          (await import("./tools/jovMailTools.ts")).createJovMailTools(run, {
            runtime,
            settings,
            fetch,
            dataDirectory,
          }),
      },
    ],
    /** Waits for the window's first screen, which loading the mail libraries and checking all inboxes would delay. */
    async start() {
      try {
        if (window) await firstScreenAtRest(window, stopping.signal);
        runtime.watchInboxes();
      } catch {
        // The program ended before the window had shown its first screen, so no inbox has to be watched.
      }
    },
    stop() {
      stopping.abort();
      return runtime.stop();
    },
  };
}

const hasAccounts = (document: unknown) => isRecord(document) && Array.isArray(document.accounts);
