import { ApiFailure } from "../api/ApiFailure.ts";
import type { Commands } from "../api/CommandRegistry.ts";
import type { SecretStore } from "./SecretStore.ts";

const done = { ok: true };

/** `damagedFiles` are the paths to which damaged files have been renamed. */
export function secretCommands(secrets: SecretStore, damagedFiles: string[]): Commands {
  return {
    secret_get: ({ key }) => secrets.get(String(key)),
    secret_set: ({ key, value }) => {
      if (typeof key !== "string" || typeof value !== "string") {
        throw new ApiFailure("INVALID_ARGS", "key and value must be texts");
      }
      secrets.set(key, value);
      return done;
    },
    secret_delete: ({ key }) => {
      secrets.delete(String(key));
      return done;
    },
    secret_has: ({ key }) => secrets.has(String(key)),
    secret_list: () => secrets.list(),
    secret_failed_keys: () => secrets.failedKeys(),
    // Given out only once: the page that asks tells the user, and later pages need not tell him again.
    secret_damaged_files: () => damagedFiles.splice(0),
    secret_clear_all: ({ knownKeys }) => {
      if (Array.isArray(knownKeys)) secrets.delete(...knownKeys.map(String));
      else secrets.clearAll();
      return done;
    },
  };
}
