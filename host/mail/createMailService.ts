import { join } from "node:path";
import type { CustomerMails } from "../../shared/leads/outreach.ts";
import { INBOXES_CHECKED_EVENT, type InboxChecked } from "../../shared/mail.ts";
import type { SecretStore } from "../secrets/SecretStore.ts";
import { JsonMailAccountRepository } from "./accounts/JsonMailAccountRepository.ts";
import { LegacyMailConfigImporter } from "./accounts/LegacyMailConfigImporter.ts";
import { MailProviderProfileRegistry } from "./accounts/MailProviderProfileRegistry.ts";
import { SecretMailCredentialRepository } from "./accounts/SecretMailCredentialRepository.ts";
import { ImapMailGateway } from "./imap/ImapMailGateway.ts";
import { MailDeliveryJournal } from "./MailDeliveryJournal.ts";
import { MailInboxMonitor, type MailNotifications, type PublishEvent } from "./MailInboxMonitor.ts";
import { MailListCache } from "./MailListCache.ts";
import { MailService } from "./MailService.ts";
import { CompletedSends } from "./outbox/CompletedSends.ts";
import { Outbox } from "./outbox/Outbox.ts";
import { JsonMailPreferencesRepository } from "./signature/JsonMailPreferencesRepository.ts";
import { SmtpMailGateway } from "./smtp/SmtpMailGateway.ts";

export interface MailServiceContext {
  dataDirectory: string;
  secrets: SecretStore;
  notifications: MailNotifications;
  publish: PublishEvent;
  customers: CustomerMails;
}

export interface RunningMail {
  service: MailService;
  outbox: Outbox;
  /** Not started yet. */
  monitor: MailInboxMonitor;
}

export function createMailService(context: MailServiceContext, accountFile: string): RunningMail {
  const { dataDirectory, secrets, notifications, publish, customers } = context;
  const journal = new MailDeliveryJournal(dataDirectory);
  const service = new MailService({
    accounts: new JsonMailAccountRepository(accountFile),
    credentials: new SecretMailCredentialRepository(secrets),
    providers: new MailProviderProfileRegistry(),
    imap: new ImapMailGateway(),
    smtp: new SmtpMailGateway(),
    legacy: new LegacyMailConfigImporter(),
    cache: new MailListCache(dataDirectory),
    preferences: new JsonMailPreferencesRepository(dataDirectory),
    journal,
    owedCopiesFolder: join(dataDirectory, "owed-sent-copies"),
    onSentCopy: (accountId) => publish(INBOXES_CHECKED_EVENT, { accountId } satisfies InboxChecked),
  });
  const completedSends = new CompletedSends(journal);
  return {
    service,
    outbox: new Outbox({ mail: service, completedSends, customers, publish }),
    monitor: new MailInboxMonitor(service, notifications, publish),
  };
}
