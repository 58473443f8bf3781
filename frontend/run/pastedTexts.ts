import type { ChatUserMessage } from "../../shared/conversation.ts";
import { hasOnlyAddresses, mailAddressesIn } from "../../shared/mailAddresses.ts";

/** Since the page was opened. */
const pastedTexts = new Set<string>();

/** Whoever pastes a contact, or a table of them, means these. */
const isContact = (line: string): boolean => hasOnlyAddresses(line) || /\t|<\S+@\S+>/.test(line);

export function rememberPasted(text: string): void {
  if (mailAddressesIn(text).length > 0 && !text.trim().split("\n").every(isContact))
    pastedTexts.add(text.trim());
}

/** For the message that says this. */
export function pastedIn(text: string): Pick<ChatUserMessage, "pasted"> {
  const pasted = [...pastedTexts].filter((one) => text.includes(one));
  return pasted.length > 0 ? { pasted } : {};
}
