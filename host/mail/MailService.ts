import type { AnsweredMarks } from "./AnsweredMarks.ts";
import type { MailAccounts } from "./accounts/MailAccounts.ts";
import type { MailDeliveryJournal } from "./MailDeliveryJournal.ts";
import type { MailReader } from "./MailReader.ts";
import type { MailSender } from "./MailSender.ts";
import type { Outbox } from "./outbox/Outbox.ts";
import type { JsonMailPreferencesRepository } from "./signature/JsonMailPreferencesRepository.ts";

/** The user's own mailboxes, for the rest of the host. Every error thrown here can be shown to the user as it is. */
export interface MailService {
  accounts: MailAccounts;
  reader: MailReader;
  /** All mails must be sent through this. */
  outbox: Outbox;
  sender: MailSender;
  preferences: JsonMailPreferencesRepository;
  journal: MailDeliveryJournal;
  answeredMarks: AnsweredMarks;
  close(): void;
}
