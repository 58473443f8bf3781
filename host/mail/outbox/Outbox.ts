import { createHash } from "node:crypto";
import { Failure, type FailureCode } from "../../../shared/failures/Failure.ts";
import type { CustomerMails, MailedDraft } from "../../../shared/leads/outreach.ts";
import { givenText } from "../../../shared/looseValues.ts";
import type { MailDeliveryRecord, MailSendInput, MailSendResult } from "../../../shared/mail.ts";
import { companyDomainsOf } from "../../../shared/mailDomains.ts";
import type { Untrusted } from "../../api/handle.ts";
import { wordsOf } from "../imap/wordsOf.ts";
import type { PublishEvent } from "../MailInboxMonitor.ts";
import type { DeliveryTerms, MailService } from "../MailService.ts";
import { announcesFile } from "./announcesFile.ts";
import type { CompletedSend, CompletedSends, NoteResult } from "./CompletedSends.ts";
import { normalizeSendInput } from "./normalizeSendInput.ts";
import { shortTime } from "./shortTime.ts";
import { tellUnstopped } from "./tellUnstopped.ts";
import { refusePlaceholders, wellFormed } from "./wellFormed.ts";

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

type Authors = Pick<MailOrder, "agent" | "draft">;

export interface MailingAgent {
  conversationId: string;
  /** Nobody is asked about this mail. */
  isAutomatic: boolean;
  /** The user wants it all the same. Counts only once the agent was told why this mail has not left. */
  again: boolean;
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
  /** By conversation: whom its running agent has written to. */
  readonly #openRuns = new Map<string, Set<string>>();
  /** Mails of which agents, and users who send a draft of theirs, were told why they have not left; with the reason. */
  readonly #refused = new Map<string, FailureCode | undefined>();

  constructor(services: OutboxServices) {
    this.#the = services;
  }

  /**
   * Rejects with the reason for which an agent's mail can't leave, whoever allows it. To be asked before the user is;
   * `allowedFolders` is absent for another carrier than his own mailbox.
   */
  async check(mail: Untrusted<MailSendInput>, agent: MailingAgent, allowedFolders?: string[]): Promise<void> {
    const checked = normalizeSendInput(mail);
    refusePlaceholders(checked);
    await this.#requireCare(checked, { agent });
    if (!allowedFolders) return;
    const terms = termsOf({ allowedFolders, agent }, this.#isInsisted(checked, { agent }));
    await this.#the.mail.prepare(checked, terms).catch((failure) => {
      if (isRefusal(failure)) this.#refused.set(refusalKey(checked, { agent }), failure.code);
      throw failure;
    });
  }

  /** Whether a mail has not left because its recipients have probably got what it says. */
  isServed(mail: Untrusted<MailSendInput>, agent: MailingAgent): boolean {
    try {
      const code = this.#refused.get(refusalKey(normalizeSendInput(mail), { agent }));
      return code !== undefined && SERVED.includes(code);
    } catch {
      return false;
    }
  }

  /** Whether the agent only repeats a mail: nothing will leave, and nobody is to be asked about it. */
  hasLeft(mail: Untrusted<MailSendInput>, agent: MailingAgent): boolean {
    try {
      const checked = normalizeSendInput(mail);
      if (this.#isInsisted(checked, { agent })) return false;
      const keys = [agentKey(checked, agent), peopleKey(checked)];
      return keys.some((key) => this.#the.completedSends.has(key));
    } catch {
      return false;
    }
  }

  async send(order: MailOrder): Promise<MailOutcome> {
    const mail = normalizeSendInput(order.mail);
    refusePlaceholders(mail);
    const key = refusalKey(mail, order);
    const isInsisted = this.#isInsisted(mail, order);
    // For one mail only: the call may be repeated.
    this.#refused.delete(key);
    try {
      const outcome = await this.#send(mail, order, isInsisted);
      if (outcome.duplicate) this.#refused.set(key, outcome.notice?.code);
      return outcome;
    } catch (failure) {
      if (isRefusal(failure)) this.#refused.set(key, failure.code);
      else if (isInsisted) this.#refused.set(key, undefined);
      throw failure;
    }
  }

  async #send(mail: MailSendInput, order: MailOrder, isInsisted: boolean): Promise<MailOutcome> {
    const { signal, agent } = order;
    const draft = order.draft ?? (agent && (await this.#admit(mail, agent)));
    const ownKey = agent ? agentKey(mail, agent) : givenText(order.mail.idempotencyKey);
    // A draft that has left is none any more: where the user lets an agent send it, a repeated call finds only the mail.
    const key = draft && agent?.isAutomatic !== false ? draft.sendKey : ownKey;
    const terms = termsOf(order, isInsisted);
    const carry: MailCarrier =
      order.carrier ?? ((own, note) => this.#the.mail.deliver(own, terms, signal, note));
    const formed = await wellFormed(mail);
    const people = agent && peopleKey(mail);
    if (agent && isInsisted) for (const one of [key, people]) if (one) this.#the.completedSends.forget(one);
    if (people) {
      const ofRun = this.#openRuns.get(agent.conversationId) ?? new Set();
      this.#openRuns.set(agent.conversationId, ofRun.add(people));
    }
    const send = async (note: NoteResult) => {
      await this.#requireCare(formed, order);
      return carry(formed, note);
    };
    const completed = await this.#the.completedSends.once(key, send, people);
    const { result } = completed;
    // Also of one that had left before: the program may have ended before it could note it.
    if (draft) await this.#the.customers.noteSent(draft, result.unconfirmed === true);
    if (signal && !result.duplicate) {
      tellUnstopped(this.#the.publish, signal, { recipients: recipientsOf(mail), subject: mail.subject });
    }
    return withNotice(completed);
  }

  /** What the agent has sent then stands in its conversation, and nobody has to go on with it. */
  endRun(conversationId: string): void {
    for (const people of this.#openRuns.get(conversationId) ?? []) this.#the.completedSends.forget(people);
    this.#openRuns.delete(conversationId);
  }

  /** Careless models insist from the start, and a user who sends what one has written knows no more than it did. */
  #isInsisted(mail: MailSendInput, order: Authors, key = refusalKey(mail, order)): boolean {
    const { agent, draft } = order;
    if (!agent && !draft) return true;
    return agent?.again !== false && this.#refused.has(key);
  }

  /** Refused apart from all else: who insists on this has not heard of other reasons. */
  async #requireCare(mail: MailSendInput, order: Authors): Promise<void> {
    const slips: Partial<Record<FailureCode, boolean>> = {
      "mail.fileMissing": !mail.attachments?.length && announcesFile(await wordsOf(mail)),
      "mail.sharedByCompanies": !mail.answers && this.#companiesIn(mail).size > 1,
    };
    for (const [code, isMade] of Object.entries(slips) as [FailureCode, boolean][]) {
      const key = `${code} ${refusalKey(mail, order)}`;
      if (!isMade || this.#isInsisted(mail, order, key)) continue;
      this.#refused.set(key, code);
      throw new Failure(code);
    }
  }

  /** Whose people would see each other's addresses; the user's own company is none. */
  #companiesIn({ to, cc = [] }: MailSendInput): Set<string> {
    const companyOf = (address: string) => companyDomainsOf(address)[0] ?? address.toLowerCase();
    const own = this.#the.mail.listAccounts().map(({ email }) => companyOf(email));
    return new Set([...to, ...cc].map(companyOf).filter((company) => !own.includes(company)));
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

/** By what has become of a mail: now, and when it was handed in a second time. */
const NOTICES: Record<"confirmed" | "cutOff" | "unconfirmed", [first?: FailureCode, again?: FailureCode]> = {
  confirmed: [undefined, "mail.hadLeft"],
  cutOff: [undefined, "mail.otherHadLeft"],
  unconfirmed: ["mail.unconfirmed", "mail.mayHaveLeft"],
};

function withNotice({ result, at, isCutOff }: CompletedSend): MailOutcome {
  const [first, again] = NOTICES[result.unconfirmed ? "unconfirmed" : isCutOff ? "cutOff" : "confirmed"];
  const code = result.duplicate ? again : first;
  return code ? { ...result, notice: new Failure(code, { time: shortTime(at) }) } : result;
}

/** Models repeat a call, also when they are only asked whether the mail has left. */
function agentKey(mail: MailSendInput, { conversationId }: MailingAgent): string {
  return hashOf([conversationId, mail]);
}

/** After a crash the user may go on in another chat. */
function peopleKey(mail: MailSendInput): string {
  return hashOf(recipientsOf(mail).toSorted());
}

/** Without the text: whoever tries again may write it anew. */
function refusalKey(mail: MailSendInput, { agent, draft }: Authors): string {
  const about = agent ? [agent.conversationId, mail.subject, mail.answers?.uid] : [draft?.jobId];
  return hashOf([...about, recipientsOf(mail).toSorted()]);
}

const SERVED: FailureCode[] = ["mail.answered", "mail.writtenSince", "mail.justWritten", "mail.otherHadLeft"];

/** For what whoever sends it may not have known. */
function isRefusal(failure: unknown): failure is Failure {
  const codes = ["mail.answered", "mail.writtenSince", "mail.hasReacted", "mail.justWritten"];
  return failure instanceof Failure && codes.includes(failure.code);
}

const hashOf = (value: unknown) => createHash("sha256").update(JSON.stringify(value)).digest("hex");

function termsOf(
  { allowedFolders, agent }: Pick<MailOrder, "allowedFolders" | "agent">,
  isAgain: boolean,
): DeliveryTerms {
  return {
    allowedFolders,
    isAgain,
    staysInMail: agent !== undefined,
    isAskedAbout: agent?.isAutomatic === false,
  };
}

function recipientsOf({ to, cc = [], bcc = [] }: MailSendInput): string[] {
  return [...to, ...cc, ...bcc];
}
