import type { ChatMessage } from "../../../shared/conversation.ts";
import { writtenByUser } from "./MailConsent.ts";

/** From its greeting on, which also stands behind "He writes:". */
const LETTER =
  /(?:^|[:：])[\s>"“「]*(?:(?:dear|sehr geehrte[rs]?|liebe[rs]?|estimad[oa]s?|chère?)\s|(?:hi|hello|hallo|bonjour|hola|guten tag)\s[^\n.]{1,40}[,!]\s*\n|尊敬的|亲爱的|\p{Script=Han}{1,5}[，, ]?[您你]好)[\s\S]*/imu;

/** What the user wants, in his own words: a letter that he shows the agent may want something else. */
export function saidByUser(message: ChatMessage): string[] {
  return writtenByUser(message).map((text) => text.replace(LETTER, ""));
}

export function showsLetter(message: ChatMessage): boolean {
  return writtenByUser(message).some((text) => LETTER.test(text));
}
