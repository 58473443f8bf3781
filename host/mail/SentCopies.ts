import { setTimeout as delay } from "node:timers/promises";
import type { SendMailOptions } from "nodemailer";
import { log } from "../log.ts";
import type { MailLogin } from "./accounts/MailLogin.ts";
import type { ImapMailGateway } from "./imap/ImapMailGateway.ts";
import { sourceOf } from "./smtp/composeMail.ts";

/** These always keep a copy of what is sent over SMTP, some of them under another Message-ID. */
const KEEPS_COPIES = /(^|\.)(gmail|googlemail|office365|outlook)\.(com|cn)$/i;

/** Others do so where the user has chosen it, and need a moment. */
const SERVERS_TURN_MS = 10_000;

/** Puts what has been sent into the server's sent folder, where the user's phone and his colleagues look for it. */
export class SentCopies {
  readonly #imap: ImapMailGateway;
  readonly #closing = new AbortController();

  constructor(imap: ImapMailGateway) {
    this.#imap = imap;
  }

  /**
   * The mail has left, so nothing waits for this, and it never fails. Nor is it tried again: after a failure nobody
   * knows whether the server has the copy. `findLogin` is asked late, for the account can change meanwhile. Gives the
   * folder where the copy now is.
   */
  async keep(
    mail: SendMailOptions,
    messageId: string,
    findLogin: () => MailLogin,
  ): Promise<string | undefined> {
    const { signal } = this.#closing;
    try {
      await delay(SERVERS_TURN_MS, undefined, { ref: false, signal });
      const login = findLogin();
      const { imap, smtp } = login.account;
      if (!imap.enabled || KEEPS_COPIES.test(smtp.host)) return undefined;
      return await this.#imap.keepSent(login, messageId, () => sourceOf({ ...mail, messageId }));
    } catch (failure) {
      if (!signal.aborted) log("mail", `A sent mail was not copied into the sent folder: ${failure}`);
      return undefined;
    }
  }

  close(): void {
    this.#closing.abort();
  }
}
