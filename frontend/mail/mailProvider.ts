import { firstName, type MailMessage, type MailSendInput, type MailSendResult } from "../../shared/mail.ts";
import { format, getLocale, getTexts } from "../shell/i18n/language.ts";
import { mailTexts } from "../shell/i18n/texts/mail.ts";
import { mail } from "./api/mail.ts";

type Answered = Pick<MailMessage, "from" | "replyTo" | "subject" | "date" | "text">;

interface ReplyOptions extends Pick<MailSendInput, "cc" | "bcc" | "accountId"> {
  body?: string;
}

/** All that the pages do with the user's own mailboxes. Credentials and connections stay in the host. */
export const mailProvider = {
  connect: mail.accounts.list,
  listFolders: mail.accounts.mailboxes,
  getSentFolder: mail.accounts.sentMailbox,
  listMessages: mail.messages.list,
  getMessage: mail.messages.get,
  markRead: mail.messages.read,
  moveMessage: mail.messages.move,
  deleteMessage: mail.messages.remove,
  sendMessage: mail.send,
  replyMessage: (message: Answered, options?: ReplyOptions): Promise<MailSendResult> =>
    mail.send(buildReply(message, options)),
};

export type MailProvider = typeof mailProvider;

/** An answer in plain text. It goes only to the sender, or to the reply address that he has named. */
export function buildReply(message: Answered, { body, ...options }: ReplyOptions = {}): MailSendInput {
  const { from, replyTo = from, subject } = message;
  return {
    ...options,
    to: replyTo.map(({ address }) => address),
    subject: /^\s*re:/i.test(subject) ? subject : `Re: ${subject}`,
    text: (body ? `${body}\n\n` : "") + buildQuote(message),
  };
}

function buildQuote({ from, date, text }: Answered): string {
  const attribution = format(getTexts(mailTexts).provider.quoteAttribution, {
    from: firstName(from),
    date: date ? new Date(date).toLocaleString(getLocale()) : "",
  });
  return ["", "", "---", attribution, ...text.split("\n").map((line) => `> ${line}`)].join("\n");
}
