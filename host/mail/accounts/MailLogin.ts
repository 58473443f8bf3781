import type { MailAccount } from "../../../shared/mail.ts";

/** All that a gateway needs to reach an account's servers. */
export interface MailLogin {
  account: MailAccount;
  credential: string;
}

/** How long both kinds of server may take, by the names that both clients use. */
export const SERVER_TIMEOUTS = { connectionTimeout: 15_000, greetingTimeout: 10_000, socketTimeout: 30_000 };
