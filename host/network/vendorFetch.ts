/** Outside hosts that are replaced by other servers. By host name: the server's address, without a slash at its end. */
export type VendorHosts = ReadonlyMap<string, string>;

/**
 * Reads pairs such as "api.openai.com=http://127.0.0.1:4000", with blanks between them: what is meant for the host then
 * goes to the other address. Gateways and tests use this.
 */
export function vendorHosts(setting = process.env.TAVOAGENT_VENDOR_HOSTS): VendorHosts {
  const pairs = setting?.split(/\s+/).filter(Boolean) ?? [];
  return new Map(pairs.map((pair) => pair.split("=", 2) as [string, string]));
}

/** A `fetch` that sends requests for the hosts in `replacements` to the servers that are named there. */
export function vendorFetch(replacements: VendorHosts, fetchFrom: typeof fetch = fetch): typeof fetch {
  if (replacements.size === 0) return fetchFrom;
  return (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input);
    const replacement = replacements.get(url.host);
    if (!replacement) return fetchFrom(input, init);
    const address = replacement + url.pathname + url.search;
    return fetchFrom(input instanceof Request ? new Request(address, input) : address, init);
  };
}
