import { randomUUID } from "node:crypto";
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { MessageEnvelopeObject } from "imapflow";
import { makeFolder, replaceFile, whenFree } from "../../runtime/files/atomicFile.ts";
import { log } from "../log.ts";
import type { MailLogin } from "./accounts/MailLogin.ts";
import type { ImapMailGateway } from "./imap/ImapMailGateway.ts";
import { type ComposedMail, sourceOf } from "./smtp/composeMail.ts";

/** The servers that always put a copy of a mail sent over SMTP into the sent folder, even if it takes them a while. */
const KEEPS_COPIES = /(^|\.)(gmail|googlemail|office365|outlook)\.(com|cn)$/i;

/**
 * Servers that don't match `KEEPS_COPIES` copy a sent mail only if the user has set them to. They get this long before
 * the program makes the copy itself.
 */
const SERVERS_TURN_MS = 10_000;

/** If a sent mail is older than this, the program no longer tries to put a copy of it into the server's sent folder. */
const OLDEST_OWED_MS = 7 * 24 * 3_600_000;

/** How many of the newest mails in the sent folder are compared, to see whether a copy is already there. */
const NEWEST_SENT = { inThisRun: 100, sinceAnEarlierRun: 1000 };

interface SentCopiesContext {
  imap: ImapMailGateway;
  /** Holds the copies that still have to be put into the servers' sent folders. */
  folder: string;
  /** Called just before the copy is made, because the account may have changed since the mail was sent. */
  findLogin: (accountId: string) => MailLogin;
  onKept: (accountId: string, mailbox: string) => void;
}

/** The headers by which a copy in the sent folder is recognised. */
type MailHead = Pick<ComposedMail, "messageId" | "date" | "subject" | "to">;

/** A copy that still has to be made waits in a file. This is the file's first line; the message itself follows. */
interface OwedCopy {
  accountId: string;
  head: MailHead;
  size: number;
}

/**
 * Puts sent mails into the server's sent folder, where the user's phone and his colleagues look for them. The mail
 * itself has already left. So nobody waits for the copy, and a failure is only logged.
 */
export class SentCopies {
  readonly #the: SentCopiesContext;
  readonly #closing = new AbortController();

  constructor(context: SentCopiesContext) {
    this.#the = context;
  }

  async keep(accountId: string, mail: ComposedMail): Promise<void> {
    try {
      const { imap, smtp } = this.#the.findLogin(accountId).account;
      if (!imap.enabled || KEEPS_COPIES.test(smtp.host)) return;
      const { messageId, date, subject, to } = mail;
      const source = await sourceOf(mail);
      const owed: OwedCopy = { accountId, head: { messageId, date, subject, to }, size: source.length };
      const file = join(this.#the.folder, `${randomUUID()}.eml`);
      let unwritten: Buffer | undefined;
      try {
        await makeFolder(this.#the.folder);
        await replaceFile(file, Buffer.concat([Buffer.from(`${JSON.stringify(owed)}\n`), source]), 0o600);
      } catch {
        // The disk may be full. Without a file, the program tries only once to put the mail into the sent folder.
        unwritten = source;
      }
      void this.#put(owed, file, NEWEST_SENT.inThisRun, unwritten);
    } catch (failure) {
      this.#report(failure);
    }
  }

  /** Mails that an earlier run of the program has sent may still be missing in the sent folder. Puts them there. */
  async keepOwed(): Promise<void> {
    for (const name of await readdir(this.#the.folder).catch(() => [])) {
      const file = join(this.#the.folder, name);
      try {
        if (Date.now() - (await stat(file)).mtimeMs > OLDEST_OWED_MS) await rm(file);
        else if (name.endsWith(".eml"))
          void this.#put(await readOwed(file), file, NEWEST_SENT.sinceAnEarlierRun);
      } catch (failure) {
        this.#report(failure);
      }
    }
  }

  close(): void {
    this.#closing.abort();
  }

  /**
   * Makes one copy. Its file is deleted just before the server gets the message: if the upload then fails, nobody knows
   * whether the server has stored it, and the sent folder must not get a second copy.
   */
  async #put(
    { accountId, head, size }: OwedCopy,
    file: string,
    newest: number,
    unwritten?: Buffer,
  ): Promise<void> {
    const settle = () => whenFree(() => rm(file, { force: true }));
    try {
      await delay(SERVERS_TURN_MS, undefined, { ref: false, signal: this.#closing.signal });
      const login = this.#the.findLogin(accountId);
      const mailbox = await this.#the.imap.keepSent(login, isCopyOf(head), newest, async () => {
        const content = unwritten ?? (await readFile(file));
        await settle();
        return content.subarray(-size);
      });
      await settle();
      if (mailbox) this.#the.onKept(accountId, mailbox);
    } catch (failure) {
      this.#report(failure);
    }
  }

  #report(failure: unknown): void {
    if (!this.#closing.signal.aborted)
      log("mail", `A sent mail was not copied into the sent folder: ${failure}`);
  }
}

async function readOwed(file: string): Promise<OwedCopy> {
  const content = await readFile(file);
  const lineEnd = content.indexOf("\n");
  const owed: OwedCopy = JSON.parse(String(content.subarray(0, lineEnd)));
  if (content.length !== lineEnd + 1 + owed.size) throw new Error(`${file} is damaged`);
  return owed;
}

/** Some servers change the message id, so a copy is also recognised by its date, subject and first recipient. */
function isCopyOf(mail: MailHead) {
  const secondOf = (time: unknown) => Math.floor(Number(new Date(time as Date)) / 1000);
  return ({ messageId, date, subject, to }: MessageEnvelopeObject) =>
    messageId === mail.messageId ||
    (secondOf(date) === secondOf(mail.date) &&
      subject === mail.subject &&
      to?.[0]?.address?.toLowerCase() === mail.to[0]);
}
