import { createHash } from "node:crypto";
import { Failure } from "../../../shared/failures/Failure.ts";
import type { CustomerMails, MailedDraft } from "../../../shared/leads/outreach.ts";
import { givenText } from "../../../shared/looseValues.ts";
import type { MailDeliveryRecord, MailSendInput, MailSendResult } from "../../../shared/mail.ts";
import type { Untrusted } from "../../api/handle.ts";
import { wordsOf } from "../imap/wordsOf.ts";
import type { KeyedSend } from "../MailDeliveryJournal.ts";
import type { PublishEvent } from "../MailInboxMonitor.ts";
import type { MailService } from "../MailService.ts";
import type { CompletedSends, NoteResult } from "./CompletedSends.ts";
import { normalizeSendInput } from "./normalizeSendInput.ts";
import { shortTime } from "./shortTime.ts";
import { tellUnstopped } from "./tellUnstopped.ts";
import { wellFormed } from "./wellFormed.ts";

export interface MailOrder {
  mail: Untrusted<MailSendInput>;
  /** Attachments must lie in one of these. */
  allowedFolders?: string[];
  signal?: AbortSignal;
  /** Absent: the user himself sends it. */
  agent?: MailingAgent;
  /** The customer's draft that the user sends; of an agent's mail the customer base knows it. */
  draft?: MailedDraft;
  /** Absent: the user's own mailbox. */
  carrier?: MailCarrier;
}

export interface MailingAgent {
  conversationId: string;
  /** Nobody is asked about mails. */
  isAutomatic: boolean;
  /** The user wants it once more, even if it has left: he has written something since, at this moment. */
  wantedAgainAt?: number | undefined;
}

/** Another way out. `note` gets what is true as soon as nobody can hold the mail back any more. */
export type MailCarrier = (mail: MailSendInput, note: NoteResult) => Promise<MailSendResult>;

export interface MailOutcome extends MailSendResult {
  /** What there is to say, other than that the mail has left now. */
  notice?: Failure;
}

interface OutboxServices {
  mail: MailService;
  completedSends: CompletedSends;
  customers: CustomerMails;
  publish: PublishEvent;
}

/** The one way out for mail, whoever sends it: each leaves once, and is noted as it leaves. */
export class Outbox {
  readonly #the: OutboxServices;

  constructor(services: OutboxServices) {
    this.#the = services;
  }

  /** Rejects with the reason for which a mail can't leave from the user's own mailbox, whoever allows it. */
  async check(mail: Untrusted<MailSendInput>, allowedFolders: string[]): Promise<void> {
    await this.#the.mail.prepare(normalizeSendInput(mail), allowedFolders);
  }

  async send(order: MailOrder): Promise<MailOutcome> {
    const { signal, agent, allowedFolders } = order;
    const mail = normalizeSendInput(order.mail);
    const draft = order.draft ?? (agent && (await this.#admit(mail, agent)));
    const ownKey = agent ? agentKey(mail, agent) : givenText(order.mail.idempotencyKey);
    // A draft that has left is none any more: where the user lets an agent send it, a repeated call finds only the mail.
    const key = draft && agent?.isAutomatic !== false ? draft.sendKey : ownKey;
    const carry: MailCarrier =
      order.carrier ?? ((own, note) => this.#the.mail.deliver(own, allowedFolders, signal, note));
    const formed = await wellFormed(mail);
    const { completedSends, customers, publish } = this.#the;
    const completed = await completedSends.once(key, (note) => carry(formed, note), agent?.wantedAgainAt);
    const { result } = completed;
    // Also of one that had left before: the program may have ended before it could note it.
    if (draft) await customers.noteSent(draft, result.unconfirmed === true);
    if (signal && !result.duplicate) {
      tellUnstopped(publish, signal, { recipients: recipientsOf(mail), subject: mail.subject });
    }
    return withNotice(completed);
  }

  async #admit(mail: MailSendInput, { conversationId, isAutomatic }: MailingAgent) {
    const { subject, text = "", html, attachments = [] } = mail;
    const recipients = recipientsOf(mail);
    const hasLeft = ({ state }: MailDeliveryRecord) => state !== "smtp_rejected";
    const request = {
      recipients,
      subject,
      // Where there is HTML, mail programs show it in place of the text.
      text: html === undefined ? text : await wordsOf({ html }, { links: true }),
      hasHtml: html !== undefined,
      hasAttachments: attachments.length > 0,
      isToKnown: recipients.some((address) => this.#the.mail.findDeliveryHistory(address).some(hasLeft)),
    };
    return this.#the.customers.admit(conversationId, request, isAutomatic);
  }
}

function withNotice({ result, at }: KeyedSend): MailOutcome {
  const again = result.unconfirmed ? "mail.mayHaveLeft" : "mail.hadLeft";
  const code = result.duplicate ? again : result.unconfirmed && "mail.unconfirmed";
  return code ? { ...result, notice: new Failure(code, { time: shortTime(at) }) } : result;
}

/** Models repeat a call, also when they are only asked whether the mail has left. */
function agentKey(mail: MailSendInput, { conversationId }: MailingAgent): string {
  const { subject, text, html, attachments } = mail;
  const words = JSON.stringify([
    conversationId,
    recipientsOf(mail).toSorted(),
    subject,
    text,
    html,
    attachments,
  ]);
  return createHash("sha256").update(words).digest("hex");
}

function recipientsOf({ to, cc = [], bcc = [] }: MailSendInput): string[] {
  return [...to, ...cc, ...bcc];
}
