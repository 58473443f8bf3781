const ADDRESSES = /(?<![\w.+%'-])[\w.+%'-]+@[\w.-]+\w/g;

/** The mail addresses that a text names, in lower case. */
export function mailAddressesIn(text: string): string[] {
  return [...new Set(text.toLowerCase().match(ADDRESSES))];
}
