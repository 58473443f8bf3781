/**
 * A shorter value is no secret worth hiding: a setting such as "true", or the "x" that a server on this computer
 * accepts as a key.
 */
const SHORTEST_SECRET = 6;

/** Hides the secrets in an error message: programs and servers often repeat the key that they refuse. */
export function withoutSecrets(text: string, secrets: readonly string[]): string {
  return secrets
    .filter(({ length }) => length >= SHORTEST_SECRET)
    .sort((a, b) => b.length - a.length)
    .reduce((rest, secret) => rest.replaceAll(secret, "***"), text);
}
