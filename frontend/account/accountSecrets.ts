import { readSecret, writeSecretOrDelete } from "../settings/providers/secretStore.ts";

export const TOKEN_SECRET = "account:token";

let last: Promise<unknown> = Promise.resolve();

/** Requests can overtake each other, and the deletion of a sign-out must never hit the next sign-in's secret. */
function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
  const result = last.then(step);
  last = result.catch(() => {});
  return result;
}

/** The account's entries in the host's secret store; calls take effect in the order in which they are made. */
export const accountSecrets = {
  /** Fails for what cannot be read now. */
  get: (key: string) => inTurn(() => readSecret(key)),
  set: (key: string, value: string) => inTurn(() => writeSecretOrDelete(key, value)),
  delete: (key: string) => inTurn(() => writeSecretOrDelete(key, "")),
};

export type SecretGateway = Pick<typeof accountSecrets, "get" | "set" | "delete">;
