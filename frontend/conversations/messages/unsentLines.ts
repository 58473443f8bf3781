import type { ChatToolCall } from "../../../shared/conversation.ts";
import { mailNotices } from "../../../shared/mailNotices.ts";
import { format, getLocale, type Locale } from "../../shell/i18n/language.ts";
import { mailTexts } from "../../shell/i18n/texts/mail.ts";

/** A line for each mail that was not sent, or perhaps not: the model's answer may claim that it was. */
export function unsentLines(calls: readonly ChatToolCall[] = [], locale: Locale = getLocale()): string[] {
  const texts = mailTexts[locale].sentByAgent;
  const lineOf = (text: string, recipients: readonly string[]) =>
    format(text, { recipients: recipients.join(texts.separator) });
  const lines = mailNotices(calls).flatMap(({ sentMail: { state, recipients, rejected } }) => [
    ...(state === "sent" || state === "queued" ? [] : [lineOf(texts[state], recipients)]),
    ...(rejected.length > 0 ? [lineOf(texts.rejected, rejected)] : []),
  ]);
  return [...new Set(lines)];
}

/** Names the people to whom mails were really sent: the model's answer may name others. */
export function sentLines(calls: readonly ChatToolCall[], locale: Locale = getLocale()): string[] {
  const texts = mailTexts[locale].sentByAgent;
  const sent = mailNotices(calls).filter(({ sentMail }) => sentMail.state === "sent");
  const recipients = [...new Set(sent.flatMap(({ sentMail }) => sentMail.recipients))];
  return recipients.length > 0 ? [format(texts.sent, { recipients: recipients.join(texts.separator) })] : [];
}
