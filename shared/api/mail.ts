import type {
  LegacyMailAccount,
  MailAccountInput,
  MailAccountView,
  MailDeliveryRecord,
  MailListResult,
  MailMessage,
  MailPreferences,
  MailProtocol,
  MailSearchInput,
  MailSendInput,
  MailSendResult,
  MailTestResult,
} from "../mail.ts";
import { type Done, type Nothing, route } from "./route.ts";

interface Account {
  id: string;
}

/** Names one message. Without `accountId` and `mailbox`, the defaults for receiving are used. */
interface Message {
  uid: number;
  accountId?: string;
  mailbox?: string;
  uidValidity?: number;
}

export const listMailProviders = route<Nothing, { id: string; domains: string[] }[]>(
  "GET",
  "/mail/providers",
);

export const readMailPreferences = route<Nothing, MailPreferences>("GET", "/mail/preferences");
export const saveMailPreferences = route<Partial<MailPreferences>, MailPreferences>(
  "PUT",
  "/mail/preferences",
);

export const listMailAccounts = route<Nothing, MailAccountView[]>("GET", "/mail/accounts");
export const readMailAccount = route<Account, MailAccountView>("GET", "/mail/accounts/:id");
export const saveMailAccount = route<MailAccountInput, MailAccountView>("POST", "/mail/accounts");
export const updateMailAccount = route<MailAccountInput & Account, MailAccountView>(
  "PUT",
  "/mail/accounts/:id",
);
export const deleteMailAccount = route<Account, Done>("DELETE", "/mail/accounts/:id");
/** When the test finds that the account doesn't work, the answer says so. That is no error of the request. */
export const testMailAccount = route<Account & { protocol?: MailProtocol }, MailTestResult>(
  "POST",
  "/mail/accounts/:id/test",
);
export const listMailboxes = route<Account, string[]>("GET", "/mail/accounts/:id/mailboxes");
export const findSentMailbox = route<Account, string | null>("GET", "/mail/accounts/:id/sent-mailbox");

/** `force` asks the mail server even if the list is in the cache. */
export const listMessages = route<MailSearchInput & { force?: "1" }, MailListResult>("GET", "/mail/messages");
/** Reads a message without marking it as read. */
export const readMessage = route<Message, MailMessage>("GET", "/mail/messages/:uid");
export const markMessage = route<Message & { read: boolean }, Done>("POST", "/mail/messages/:uid/read");
export const moveMessage = route<Message & { toMailbox: string }, Done>("POST", "/mail/messages/:uid/move");
/** Deletes the message for good, without moving it to a trash folder. */
export const deleteMessage = route<Message, Done>("DELETE", "/mail/messages/:uid", "query");

/** Sends a mail without attachments. Only the agent's mails may have files, from folders that the host allows. */
export const sendMail = route<MailSendInput, MailSendResult>("POST", "/mail/send");
export const listDeliveries = route<{ recipient: string; limit?: number }, MailDeliveryRecord[]>(
  "GET",
  "/mail/deliveries",
);

export interface MailMigration {
  migrated: boolean;
  candidates: number;
  accounts: (LegacyMailAccount & { hasCredential: boolean })[];
}

export const readMailMigration = route<Nothing, MailMigration>("GET", "/mail/migration");
export const importLegacyAccounts = route<Nothing, MailAccountView[]>("POST", "/mail/migration/import");
