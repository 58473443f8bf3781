import { splitAttachmentMarkers } from "../../../shared/attachmentMarkers.ts";
import type { ChatMessage } from "../../../shared/conversation.ts";
import { hasOnlyAddresses } from "../../../shared/mailAddresses.ts";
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

/** In the midst of many lines may stand somebody else's chat that he has pasted. */
export function withoutMidst(text: string): string {
  const lines = text.split("\n").filter((line) => line.trim());
  const isAtEnd = (at: number) => Math.min(at, lines.length - 1 - at) < 2;
  return lines.filter((line, at) => isAtEnd(at) || hasOnlyAddresses(line)).join("\n");
}

export function withoutLetter(text: string): string {
  return text.replace(LETTER, "");
}

export function showsLetter(message: ChatMessage): boolean {
  return writtenByUser(message).some((text) => LETTER.test(text));
}

/** Without what the program has put before his words: the senders of the mails that he cites are no such address. */
export function writtenByUser(message: ChatMessage): string[] {
  if (message.role !== "user" || !rightsOf(originOf(message)).speaksForUser) return [];
  // A file that somebody has sent him may be called anything.
  const { text: said } = splitAttachmentMarkers(ownWords(textIn(message)));
  const paragraphs = said.split("\n\n").map((paragraph) => paragraph.replace(/^【引用.*/ms, ""));
  return [paragraphs.join("\n\n")];
}
