/** What is shorter hides nothing: a setting like "true", or the "x" that a server on this computer takes for a key. */
const SHORTEST_SECRET = 6;

/** Programs and servers like to repeat what they refuse. */
export function withoutSecrets(text: string, secrets: readonly string[]): string {
  return secrets
    .filter(({ length }) => length >= SHORTEST_SECRET)
    .sort((a, b) => b.length - a.length)
    .reduce((rest, secret) => rest.replaceAll(secret, "***"), text);
}
