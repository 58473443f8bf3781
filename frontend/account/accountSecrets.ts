import { readSecret, writeSecretOrDelete } from "../settings/providers/secretStore.ts";

export const TOKEN_SECRET = "account:token";

let last: Promise<unknown> = Promise.resolve();

/**
 * Runs the steps one after another. Requests to the host can overtake each other: a sign-out's deletion could otherwise
 * hit the secret that the next sign-in has just stored.
 */
function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
  const result = last.then(step);
  last = result.catch(() => {});
  return result;
}

/** The account's entries in the host's secret store; calls take effect in the order in which they are made. */
export const accountSecrets = {
  /** Rejects when the secret store cannot be read now, for instance because the keyring is locked. */
  get: (key: string) => inTurn(() => readSecret(key)),
  set: (key: string, value: string) => inTurn(() => writeSecretOrDelete(key, value)),
  delete: (key: string) => inTurn(() => writeSecretOrDelete(key, "")),
};

export type SecretGateway = Pick<typeof accountSecrets, "get" | "set" | "delete">;
