import { setTimeout as delay } from "node:timers/promises";
import type { MessageEnvelopeObject } from "imapflow";
import { log } from "../log.ts";
import type { MailLogin } from "./accounts/MailLogin.ts";
import type { ImapMailGateway } from "./imap/ImapMailGateway.ts";
import { type ComposedMail, sourceOf } from "./smtp/composeMail.ts";

/** These always keep a copy of what is sent over SMTP, however long it takes them. */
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
  async keep(mail: ComposedMail, findLogin: () => MailLogin): Promise<string | undefined> {
    const { signal } = this.#closing;
    try {
      await delay(SERVERS_TURN_MS, undefined, { ref: false, signal });
      const login = findLogin();
      const { imap, smtp } = login.account;
      if (!imap.enabled || KEEPS_COPIES.test(smtp.host)) return undefined;
      return await this.#imap.keepSent(login, isCopyOf(mail), () => sourceOf(mail));
    } catch (failure) {
      if (!signal.aborted) log("mail", `A sent mail was not copied into the sent folder: ${failure}`);
      return undefined;
    }
  }

  close(): void {
    this.#closing.abort();
  }
}

/** Some servers give each mail an id of their own. The rest of its head stays as it was. */
function isCopyOf(mail: ComposedMail) {
  const secondOf = (time: unknown) => Math.floor(Number(new Date(time as Date)) / 1000);
  return ({ messageId, date, subject, to }: MessageEnvelopeObject) =>
    messageId === mail.messageId ||
    (secondOf(date) === secondOf(mail.date) &&
      subject === mail.subject &&
      to?.[0]?.address?.toLowerCase() === mail.to[0]);
}
