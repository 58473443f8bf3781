/**
 * Finds mail addresses. On a Chinese keyboard their dots may come out as "。". Behind an address with normal dots, "。"
 * ends the sentence.
 */
const ADDRESSES = /(?<![\w.+%'-])[\w.+%'-]+@(?:[\w-]+\.[\w.-]*\w|[\w-]+。[\w-]+(?:[。.][\w-]+)*)/g;

/** The mail addresses that a text names, in lower case. */
export function mailAddressesIn(text: string): string[] {
  const found = text.replaceAll("＠", "@").toLowerCase().match(ADDRESSES) ?? [];
  // An address may stand in single quotes; "o'neill@" has one inside.
  return [...new Set(found.map((address) => address.replace(/^'+/, "").replaceAll("。", ".")))];
}
