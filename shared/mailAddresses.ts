const ADDRESSES = /(?<![\w.+%'-])[\w.+%'-]+@[\w-]+\.[\w.-]*\w/g;
const BETWEEN_ADDRESSES = /^[\s,;，、；。<>()（）]*(?:and|und|or|和|与|及|或)?[\s,;，、；。<>()（）]*$/i;

/** The mail addresses that a text names, in lower case. */
export function mailAddressesIn(text: string): string[] {
  const found = text.toLowerCase().match(ADDRESSES) ?? [];
  // Scripts print them in quotes; "o'neill@" has one inside.
  return [...new Set(found.map((address) => address.replace(/^'+/, "")))];
}

/** Whether all its addresses stand side by side, as somebody writes them who means each. */
export function isListOfAddresses(text: string): boolean {
  return areSeparators(text.split(ADDRESSES).slice(1, -1));
}

export function hasOnlyAddresses(text: string): boolean {
  return areSeparators(text.split(ADDRESSES));
}

const areSeparators = (texts: string[]): boolean => texts.every((text) => BETWEEN_ADDRESSES.test(text));
