/**
 * The program's way to outside hosts. The setting puts other servers in the place of their hosts, as pairs like
 * "api.openai.com=http://127.0.0.1:4000" with spaces between them: for a gateway, or for a test.
 */
export function vendorFetch(setting = process.env.TAVOAGENT_VENDOR_HOSTS): typeof fetch {
  const pairs = setting?.split(/\s+/).filter(Boolean) ?? [];
  if (pairs.length === 0) return fetch;
  const replacements = new Map(pairs.map((pair) => pair.split("=", 2) as [string, string]));
  return (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input);
    const replacement = replacements.get(url.host);
    if (!replacement) return fetch(input, init);
    const address = replacement + url.pathname + url.search;
    return fetch(input instanceof Request ? new Request(address, input) : address, init);
  };
}
