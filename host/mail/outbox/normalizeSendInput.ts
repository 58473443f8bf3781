import { Failure } from "../../../shared/failures/Failure.ts";
import { givenText, recordOf } from "../../../shared/looseValues.ts";
import { type AnsweredMail, isSingleAddress, type MailSendInput } from "../../../shared/mail.ts";
import type { Untrusted } from "../../api/handle.ts";
import { givenNumber } from "../inputs.ts";

const MAX_RECIPIENTS = 50;

/** Takes over only known fields, and only as texts: for an object, the SMTP library would send the file it names. */
export function normalizeSendInput(input: Untrusted<MailSendInput>): MailSendInput {
  const text = (field: keyof MailSendInput, value = input[field]): string | undefined => {
    if (value === undefined || value === null) return undefined;
    if (typeof value !== "string") throw new Error(`邮件字段必须是文本：${field}`);
    return value;
  };
  const texts = (field: keyof MailSendInput): string[] => {
    const list = input[field] ?? [];
    if (!Array.isArray(list)) throw new Error(`邮件字段必须是列表：${field}`);
    return list.map((item) => text(field, item ?? "") ?? "");
  };
  const addresses = (field: "to" | "cc" | "bcc") =>
    [...new Set(texts(field).map((address) => address.trim().toLowerCase()))].filter(Boolean);

  const [to, cc, bcc] = [addresses("to"), addresses("cc"), addresses("bcc")];
  const recipients = [...to, ...cc, ...bcc];
  if (to.length === 0) throw new Failure("mail.noRecipient");
  if (recipients.length > MAX_RECIPIENTS)
    throw new Failure("mail.tooManyRecipients", { most: MAX_RECIPIENTS });
  const malformed = recipients.find((address) => !isSingleAddress(address));
  if (malformed) throw new Failure("mail.invalidAddress", { address: malformed });
  const subject = text("subject")?.trim();
  if (!subject) throw new Failure("mail.noSubject");
  const body = { text: text("text"), html: text("html") };
  if (!body.text?.trim() && !body.html?.trim()) throw new Failure("mail.noBody");
  const attachments = texts("attachments");
  const [accountId, from, answers] = [givenText(input.accountId), text("from"), answeredMail(input)];
  return { accountId, to, cc, bcc, subject, ...body, attachments, from, answers };
}

/** Undefined if `answers` is empty. Models send it like that for a mail that answers no other. */
function answeredMail({ accountId, answers }: Untrusted<MailSendInput>): AnsweredMail | undefined {
  const named = recordOf(answers);
  const uid = givenNumber(named.uid);
  if (!uid) return undefined;
  const account = givenText(named.accountId) ?? givenText(accountId);
  const uidValidity = givenNumber(named.uidValidity);
  return { accountId: account, mailbox: givenText(named.mailbox), uid, uidValidity };
}
