import { createHash } from "node:crypto";
import { Failure } from "../../../shared/failures/Failure.ts";
import type { CustomerMails, MailedDraft } from "../../../shared/leads/outreach.ts";
import { givenText } from "../../../shared/looseValues.ts";
import {
  type MailSendInput,
  type MailSendResult,
  UNSTOPPED_MAIL_EVENT,
  type UnstoppedMail,
} from "../../../shared/mail.ts";
import type { Untrusted } from "../../api/handle.ts";
import { wordsOf } from "../imap/wordsOf.ts";
import type { KeyedSend, MailDeliveryJournal } from "../MailDeliveryJournal.ts";
import type { MailSender } from "../MailSender.ts";
import type { PublishEvent } from "../PublishEvent.ts";
import type { CompletedSends, NoteResult } from "./CompletedSends.ts";
import type { MailingAgent } from "./MailingAgent.ts";
import { normalizeSendInput } from "./normalizeSendInput.ts";
import { shortTime } from "./shortTime.ts";
import { wellFormed } from "./wellFormed.ts";

export interface MailOrder {
  mail: Untrusted<MailSendInput>;
  /** Attachments must lie in one of these. */
  allowedFolders?: string[];
  signal?: AbortSignal;
  /** Absent when the user himself sends the mail. */
  agent?: MailingAgent;
  /** The draft that the user sends from a customer's page. For an agent's mail the customer base looks for one. */
  draft?: MailedDraft;
  /** Absent when the mail leaves from the user's own mailbox. */
  carrier?: MailCarrier;
}

/**
 * Another way out than SMTP, such as the cloud service. It calls `note` before the mail can leave, with what is to be
 * remembered if the program ends before the answer comes.
 */
export type MailCarrier = (mail: MailSendInput, note: NoteResult) => Promise<MailSendResult>;

export interface MailOutcome extends MailSendResult {
  /** For a mail that has not left now, or not for sure: what to tell whoever sends it. */
  notice?: Failure;
}

interface OutboxServices {
  sender: MailSender;
  journal: MailDeliveryJournal;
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

  /** Rejects with the reason for which an agent's mail can't leave from the user's own mailbox, whoever allows it. */
  async check(input: Untrusted<MailSendInput>, allowedFolders: string[], agent: MailingAgent): Promise<void> {
    const mail = normalizeSendInput(input);
    await this.#the.sender.prepare(mail, allowedFolders);
    // So that the user is not asked in vain. Where he is not, it is soon enough as the mail leaves.
    if (!agent.isAutomatic) await this.#admit(mail, agent);
  }

  async send(order: MailOrder): Promise<MailOutcome> {
    const { signal, agent, allowedFolders, draft } = order;
    const mail = normalizeSendInput(order.mail);
    const carrier: MailCarrier =
      order.carrier ?? ((own, note) => this.#the.sender.deliver(own, allowedFolders, signal, note, agent));
    const formed = await wellFormed(mail);
    const carry = (note: NoteResult) => carrier(formed, note);
    const { completedSends, publish } = this.#the;
    const completed = draft
      ? await this.#sendDraft(draft, carry)
      : await completedSends.once(
          agent ? agentKey(mail, agent) : givenText(order.mail.idempotencyKey),
          async (note) => {
            // Asked only for a mail that has not left: whoever repeats a call would read that it may not leave.
            const found = agent && (await this.#admit(mail, agent));
            return found ? (await this.#sendDraft(found, carry, note)).result : carry(note);
          },
          agent?.wantedAgainAt,
        );
    if (signal?.aborted && !completed.result.duplicate) {
      // What the agent says after a stop reaches nobody.
      const unstopped: UnstoppedMail = { recipients: recipientsOf(mail), subject: mail.subject };
      publish(UNSTOPPED_MAIL_EVENT, unstopped);
    }
    return withNotice(completed);
  }

  /** The user, on the customer's page, and an agent may send the same draft at the same moment: it leaves once. */
  async #sendDraft(
    draft: MailedDraft,
    carry: (note: NoteResult) => Promise<MailSendResult>,
    noteOther: NoteResult = () => {},
  ): Promise<KeyedSend> {
    const completed = await this.#the.completedSends.once(draft.sendKey, (note) =>
      carry((result) => {
        note(result);
        noteOther(result);
      }),
    );
    // Also of one that had left before: the program may have ended before it could note it.
    await this.#the.customers.noteSent(draft, completed.result.unconfirmed === true);
    return completed;
  }

  async #admit(mail: MailSendInput, { conversationId, isAutomatic }: MailingAgent) {
    const { subject, text = "", html, attachments = [] } = mail;
    const recipients = recipientsOf(mail);
    const request = {
      recipients,
      subject,
      // Where there is HTML, mail programs show it in place of the text.
      text: html === undefined ? text : await wordsOf({ html }, { links: true }),
      hasHtml: html !== undefined,
      hasAttachments: attachments.length > 0,
    };
    const { customers, journal, sender } = this.#the;
    const admit = (isToKnown: boolean) =>
      customers.admit(conversationId, { ...request, isToKnown }, isAutomatic);
    const known = journal.recipients();
    const draft = await admit(recipients.some((address) => known.has(address)));
    if (!draft || !isAutomatic) return draft;
    // A colleague at the same mailbox may have written to them, or the user with another program.
    const strangers = await sender.neverWritten(recipients);
    return strangers.length < recipients.length ? admit(true) : draft;
  }
}

function withNotice({ result, at }: KeyedSend): MailOutcome {
  const again = result.unconfirmed ? "mail.mayHaveLeft" : "mail.hadLeft";
  const code = result.duplicate ? again : result.unconfirmed && "mail.unconfirmed";
  return code ? { ...result, notice: new Failure(code, { time: shortTime(at) }) } : result;
}

/** The same mail in the same chat: models repeat a call, also when they are only asked whether the mail has left. */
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
