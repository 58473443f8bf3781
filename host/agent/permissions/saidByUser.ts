import type { ChatMessage } from "../../../shared/conversation.ts";
import { writtenByUser } from "./MailConsent.ts";

/** To somebody else than the agent. */
const GREETING =
  /(?:^|[:：])[\s>"“「]{0,9}(?:(?:dear|sehr geehrte[rs]?|liebe[rs]?|estimad[oa]s?|chère?)\s|(?:hi|hello|hallo|bonjour|hola|guten tag)\s(?!tavo|there)[^\n.]{1,40}[,!]\s*\n|尊敬的|亲爱的|(?!小维|助手)\p{Script=Han}{1,5}[，, ]?[您你]好)/imu;
const QUOTING =
  /(?:\b(?:sent (?:me|us) this|writes|wrote|schreibt)|发来|来信|写道|[他她方户商]说)[^\n:：]{0,20}[:：]/i;
/** To its end: what stands below could be the writer's as well. */
const LETTER = new RegExp(`(?:${GREETING.source}|${QUOTING.source})[^]*`, "imu");

/** What the user wants, in his own words: a letter that he shows the agent may want something else. */
export function saidByUser(message: ChatMessage): string[] {
  return writtenByUser(message).map((text) => text.replace(LETTER, ""));
}

export function showsLetter(message: ChatMessage): boolean {
  return writtenByUser(message).some((text) => LETTER.test(text));
}
