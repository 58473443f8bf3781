import { join } from "node:path";
import type { CustomerMails } from "../../shared/leads/outreach.ts";
import { INBOXES_CHECKED_EVENT, type InboxChecked } from "../../shared/mail.ts";
import type { SecretStore } from "../secrets/SecretStore.ts";
import { AnsweredMarks } from "./AnsweredMarks.ts";
import { JsonMailAccountRepository } from "./accounts/JsonMailAccountRepository.ts";
import { LegacyMailConfigImporter } from "./accounts/LegacyMailConfigImporter.ts";
import { MailAccounts } from "./accounts/MailAccounts.ts";
import { MailProviderProfileRegistry } from "./accounts/MailProviderProfileRegistry.ts";
import { SecretMailCredentialRepository } from "./accounts/SecretMailCredentialRepository.ts";
import { ImapMailGateway } from "./imap/ImapMailGateway.ts";
import { MailDeliveryJournal } from "./MailDeliveryJournal.ts";
import { MailInboxMonitor, type MailNotifications } from "./MailInboxMonitor.ts";
import { MailListCache } from "./MailListCache.ts";
import { MailLists } from "./MailLists.ts";
import { MailReader } from "./MailReader.ts";
import { MailSender } from "./MailSender.ts";
import type { MailService } from "./MailService.ts";
import { CompletedSends } from "./outbox/CompletedSends.ts";
import { Outbox } from "./outbox/Outbox.ts";
import type { PublishEvent } from "./PublishEvent.ts";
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
  /** Not running yet: the caller has to start it. */
  monitor: MailInboxMonitor;
}

export function createMailService(context: MailServiceContext, accountFile: string): RunningMail {
  const { dataDirectory, secrets, notifications, publish, customers } = context;
  const imap = new ImapMailGateway();
  const smtp = new SmtpMailGateway();
  const lists = new MailLists(imap, new MailListCache(dataDirectory));
  const preferences = new JsonMailPreferencesRepository(dataDirectory);
  const journal = new MailDeliveryJournal(dataDirectory);
  const answeredMarks = new AnsweredMarks();
  const accounts = new MailAccounts({
    repository: new JsonMailAccountRepository(accountFile),
    credentials: new SecretMailCredentialRepository(secrets),
    providers: new MailProviderProfileRegistry(),
    legacy: new LegacyMailConfigImporter(),
    imap,
    smtp,
    lists,
  });
  const sender = new MailSender({
    accounts,
    imap,
    smtp,
    lists,
    preferences,
    journal,
    answeredMarks,
    owedCopiesFolder: join(dataDirectory, "owed-sent-copies"),
    onSentCopy: (accountId) => publish(INBOXES_CHECKED_EVENT, { accountId } satisfies InboxChecked),
  });
  const service: MailService = {
    accounts,
    reader: new MailReader(accounts, imap, lists),
    outbox: new Outbox({ sender, journal, completedSends: new CompletedSends(journal), customers, publish }),
    sender,
    preferences,
    journal,
    answeredMarks,
    close() {
      sender.close();
      imap.close();
      lists.close();
      journal.close();
    },
  };
  return { service, monitor: new MailInboxMonitor(service, notifications, publish) };
}
