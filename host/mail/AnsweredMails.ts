import type { AnsweredMail } from "../../shared/mail.ts";
import { log } from "../log.ts";
import type { MailLogin } from "./accounts/MailLogin.ts";
import type { ImapMailGateway, NumberedFolder } from "./imap/ImapMailGateway.ts";

interface AnsweredMailsContext {
  imap: ImapMailGateway;
  open(folder: Partial<AnsweredMail>): { login: MailLogin } & NumberedFolder;
  /** The folder's lists have changed. */
  onMarked(accountId: string, mailbox: string): void;
}

/** Which mails have had an answer: the server keeps it, for this program and every other. */
export class AnsweredMails {
  readonly #the: AnsweredMailsContext;

  constructor(context: AnsweredMailsContext) {
    this.#the = context;
  }

  /** The ids that an answer names, so that both stand in one thread. */
  threadOf(answered: AnsweredMail): Promise<string[]> {
    const { login, ...folder } = this.#the.open(answered);
    return this.#the.imap.readThread(login, folder, answered.uid);
  }

  /** The answer has left, so a server that refuses the mark is no failure. */
  async mark(answered: AnsweredMail): Promise<void> {
    const { login, ...folder } = this.#the.open(answered);
    await this.#the.imap
      .mark(login, folder, [answered.uid], true, ["\\Seen", "\\Answered"])
      .catch((failure) => log("mail", `An answered mail was not marked: ${failure}`));
    this.#the.onMarked(login.account.id, folder.mailbox);
  }
}
