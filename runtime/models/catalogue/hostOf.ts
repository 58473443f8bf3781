/** The lower-case host name; nothing for a text that is no absolute address. */
export function hostOf(baseUrl: string | undefined): string | undefined {
  return (baseUrl && URL.parse(baseUrl)?.hostname) || undefined;
}

/** Whether the host is the named one, or lies below it. */
export function isAt(host: string | undefined, name: string): boolean {
  return host === name || host?.endsWith(`.${name}`) === true;
}
