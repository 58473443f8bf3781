import { join } from "node:path";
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
import { JsonMailPreferencesRepository } from "./signature/JsonMailPreferencesRepository.ts";
import { SmtpMailGateway } from "./smtp/SmtpMailGateway.ts";

export interface MailServiceContext {
  dataDirectory: string;
  secrets: SecretStore;
  notifications: MailNotifications;
  publish: PublishEvent;
}

export interface RunningMail {
  service: MailService;
  /** Not started yet. */
  monitor: MailInboxMonitor;
}

export function createMailService(context: MailServiceContext, accountFile: string): RunningMail {
  const { dataDirectory, secrets, notifications, publish } = context;
  const service = new MailService({
    accounts: new JsonMailAccountRepository(accountFile),
    credentials: new SecretMailCredentialRepository(secrets),
    providers: new MailProviderProfileRegistry(),
    imap: new ImapMailGateway(),
    smtp: new SmtpMailGateway(),
    legacy: new LegacyMailConfigImporter(),
    cache: new MailListCache(dataDirectory),
    preferences: new JsonMailPreferencesRepository(dataDirectory),
    journal: new MailDeliveryJournal(dataDirectory),
    owedCopiesFolder: join(dataDirectory, "owed-sent-copies"),
    onSentCopy: (accountId) => publish(INBOXES_CHECKED_EVENT, { accountId } satisfies InboxChecked),
  });
  return { service, monitor: new MailInboxMonitor(service, notifications, publish) };
}
