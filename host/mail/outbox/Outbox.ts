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
  /** The folders from which attachments may be taken. */
  allowedFolders?: string[];
  signal?: AbortSignal;
  /** Undefined if the user sends the mail himself. */
  agent?: MailingAgent;
  /** The draft that the user sends from a customer's page. For an agent's mail, the customer base finds the draft. */
  draft?: MailedDraft;
  /** Undefined if the mail leaves from the user's own mailbox. */
  carrier?: MailCarrier;
}

/**
 * Sends a mail in another way than over SMTP, for example with the cloud service. Before the mail can leave, it calls
 * `note` with the result that is to count if the program ends before the answer comes.
 */
export type MailCarrier = (mail: MailSendInput, note: NoteResult) => Promise<MailSendResult>;

export interface MailOutcome extends MailSendResult {
  /** What to tell the sender if the mail has not left now, or if that is uncertain. */
  notice?: Failure;
}

interface OutboxServices {
  sender: MailSender;
  journal: MailDeliveryJournal;
  completedSends: CompletedSends;
  customers: CustomerMails;
  publish: PublishEvent;
}

/** All mails are sent through this class, whoever sends them. Each leaves only once, and is recorded when it does. */
export class Outbox {
  readonly #the: OutboxServices;

  constructor(services: OutboxServices) {
    this.#the = services;
  }

  /** Throws if an agent's mail cannot leave from the user's own mailbox, even if the user allows it. */
  async check(input: Untrusted<MailSendInput>, allowedFolders: string[], agent: MailingAgent): Promise<void> {
    const mail = normalizeSendInput(input);
    await this.#the.sender.prepare(mail, allowedFolders);
    // If the user has edited the draft of this mail himself, the first mail that differs from it is refused. Better now
    // than after he was asked whether to send it. If he isn't asked at all, the check in `send` is enough.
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
            // Ask whether the agent may send this mail only if it has not left yet. Otherwise an agent that repeats the
            // call would read that the mail may not be sent, although it was.
            const found = agent && (await this.#admit(mail, agent));
            return found ? (await this.#sendDraft(found, carry, note)).result : carry(note);
          },
          agent?.wantedAgainAt,
        );
    if (signal?.aborted && !completed.result.duplicate) {
      // If the run was stopped too late to keep the mail from leaving, the agent can no longer tell the user. So the
      // pages do.
      const unstopped: UnstoppedMail = { recipients: recipientsOf(mail), subject: mail.subject };
      publish(UNSTOPPED_MAIL_EVENT, unstopped);
    }
    return withNotice(completed);
  }

  /** The user, on the customer's page, and an agent may send the same draft at the same moment. It leaves only once. */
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
    // Also called if the mail had already left earlier, because the program may have ended before it noted that.
    await this.#the.customers.noteSent(draft, completed.result.unconfirmed === true);
    return completed;
  }

  async #admit(mail: MailSendInput, { conversationId, isAutomatic }: MailingAgent) {
    const { subject, text = "", html, attachments = [] } = mail;
    const recipients = recipientsOf(mail);
    const request = {
      recipients,
      subject,
      // If a mail has HTML, mail programs show that instead of the text.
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
    // Looks into the sent folders, too: a colleague at the same mailbox may have written to the recipients, or the user
    // with another program.
    const strangers = await sender.neverWritten(recipients);
    return strangers.length < recipients.length ? admit(true) : draft;
  }
}

function withNotice({ result, at }: KeyedSend): MailOutcome {
  const again = result.unconfirmed ? "mail.mayHaveLeft" : "mail.hadLeft";
  const code = result.duplicate ? again : result.unconfirmed && "mail.unconfirmed";
  return code ? { ...result, notice: new Failure(code, { time: shortTime(at) }) } : result;
}

/**
 * The same key for the same mail in the same conversation. Models repeat a call, even if they are only asked whether
 * the mail has left.
 */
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
