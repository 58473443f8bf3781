const ADDRESSES = /(?<![\w.+%'-])[\w.+%'-]+@[\w-]+\.[\w.-]*\w/g;
const BETWEEN_ADDRESSES = /^[\s,;，、；。<>()（）]*(?:and|und|or|和|与|及|或)?[\s,;，、；。<>()（）]*$/i;

/** The mail addresses that a text names, in lower case. */
export function mailAddressesIn(text: string): string[] {
  const found = text.toLowerCase().match(ADDRESSES) ?? [];
  // Scripts print them in quotes; "o'neill@" has one inside.
  return [...new Set(found.map((address) => address.replace(/^'+/, "")))];
}

export function hasOnlyAddresses(text: string): boolean {
  return text.split(ADDRESSES).every((between) => BETWEEN_ADDRESSES.test(between));
}
