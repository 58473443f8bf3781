import type { MailAccount } from "../../../shared/mail.ts";

/** All that is needed to log in to an account's servers. */
export interface MailLogin {
  account: MailAccount;
  credential: string;
}

/** Time limits for IMAP and SMTP servers. Both mail libraries have options with these names. */
export const SERVER_TIMEOUTS = { connectionTimeout: 15_000, greetingTimeout: 10_000, socketTimeout: 30_000 };
