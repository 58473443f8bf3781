import { jsonIn } from "../../shared/looseValues.ts";
import type { PrivateJsonFile } from "../storage/PrivateJsonFile.ts";
import { credentialOf } from "./RuntimeAuthFileCredentialStore.ts";
import type { Secrets } from "./Secrets.ts";

const LEGACY_SECRET_PREFIX = "runtime:credential:";

/**
 * Moves the credentials that older releases kept in the secret store into `auth.json`, and returns how many it has
 * moved. Credentials that the file has already are newer, and stay.
 */
export async function migrateRuntimeCredentialsFromSecretStore(
  secrets: Secrets,
  file: PrivateJsonFile,
): Promise<number> {
  const names = secrets.list().filter((name) => name.startsWith(LEGACY_SECRET_PREFIX));
  if (names.length === 0) return 0;
  const moved: string[] = [];
  await file.change((content) => {
    const merged = { ...content };
    for (const name of names) {
      const providerId = name.slice(LEGACY_SECRET_PREFIX.length);
      const credential = credentialOf(jsonIn(secrets.get(name) ?? ""));
      if (!providerId || !credential || credentialOf(merged[providerId])) continue;
      merged[providerId] = credential;
      moved.push(name);
    }
    return moved.length > 0 ? merged : undefined;
  });
  for (const name of moved) await secrets.delete(name);
  return moved.length;
}
