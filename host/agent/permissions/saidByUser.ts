import { splitAttachmentMarkers } from "../../../shared/attachmentMarkers.ts";
import type { ChatMessage, ChatUserMessage } from "../../../shared/conversation.ts";
import { hasOnlyAddresses, mailAddressesIn } from "../../../shared/mailAddresses.ts";
import { ownWords } from "../../../shared/ownWords.ts";
import { originOf, rightsOf } from "../../../shared/runRights.ts";
import { textIn } from "../textIn.ts";

/** To somebody else than the agent. */
const GREETING =
  /(?:^|[:：])[\s>"“「]{0,9}(?:(?:dear|sehr geehrte[rs]?|liebe[rs]?|estimad[oa]s?|chère?)\s|(?:hi|hello|hallo|bonjour|hola|guten tag)\s(?!tavo|there)[^\n.]{1,40}[,!]\s*\n|尊敬的|亲爱的|(?!小维|助手)\p{Script=Han}{1,5}[，, ]?[您你]好)/imu;
const QUOTING =
  /(?:\b(?:sent (?:me|us) this|writes|wrote|schreibt)|发来|来信|写道|[他她方户商]说)[^\n:：]{0,20}[:：]/i;
const HEADER = /^[\s>*]{0,9}(?:from|von|发件人)\s?[:：][^\n]*@/im;
/** To its end: what stands below could be the writer's as well. */
const LETTER = new RegExp(`(?:${GREETING.source}|${QUOTING.source}|${HEADER.source})[^]*`, "imu");

/** What the user wants, in his own words: a letter that he shows the agent may want something else. */
export function saidByUser(message: ChatMessage): string[] {
  return writtenByUser(message).map(withoutLetter);
}

const POINT = /^\s*(?:[-•*]\s|\d{1,2}[.)、](?!\d))/;
const MOST_LINES = 4;

/** His wishes are short, or stand in a list. A longer text may be somebody else's chat that he has pasted. */
function isLong(text: string): boolean {
  const isText = (line: string) => !hasOnlyAddresses(line) && !POINT.test(line);
  return text.split("\n").filter(isText).length > MOST_LINES;
}

/** What the user has certainly written himself. Where he can't be asked, all that he says counts. */
export function wishesIn(messages: readonly ChatMessage[], canAsk: boolean): string[] {
  if (!canAsk) return messages.flatMap(saidByUser);
  const typed = messages.flatMap(typedByUser).map(withoutLetter);
  return typed.flatMap((text) => (isLong(text) ? ownLinesIn(text) : text));
}

/** Without what he has pasted, unless that is all: some dictate in another program. */
function typedByUser(message: ChatMessage): string[] {
  const { pasted = [] } = message as ChatUserMessage;
  return writtenByUser(message).map(
    (text) => pasted.reduce((rest, one) => rest.replace(one, ""), text).trim() || text,
  );
}

/** "Send this to Anna:" above a letter, and lists of addresses. */
function ownLinesIn(text: string): string[] {
  const isHeading = (line: string, at: number) => at === 0 && /[:：]\s*$/.test(line);
  const isList = (line: string) => hasOnlyAddresses(line) && mailAddressesIn(line).length > 1;
  return text.split("\n").filter((line, at) => isHeading(line, at) || isList(line));
}

export function withoutLetter(text: string): string {
  return text.replace(LETTER, "");
}

export function showsOthersWords(message: ChatMessage): boolean {
  return writtenByUser(message).some((text) => LETTER.test(text) || isLong(text));
}

/** Without what the program has put before his words: the senders of the mails that he cites are no such address. */
export function writtenByUser(message: ChatMessage): string[] {
  if (message.role !== "user" || !rightsOf(originOf(message)).speaksForUser) return [];
  // A file that somebody has sent him may be called anything.
  const { text: said } = splitAttachmentMarkers(ownWords(textIn(message)));
  const paragraphs = said.split("\n\n").map((paragraph) => paragraph.replace(/^【引用.*/ms, ""));
  return [paragraphs.join("\n\n")];
}
