import { getSecret, listFailedSecrets, writeSecretOrDelete } from "../../settings/providers/secretStore.ts";
import { mapSecrets, type SecretValues, secretValuesOf } from "./McpServerEntry.ts";

const keyOf = (serverName: string) => `mcp:server:${serverName}:credential`;

/** Empty when the server has no secret. Rejects when it may have one that cannot be read now. */
export async function readServerSecret(serverName: string): Promise<SecretValues> {
  const key = keyOf(serverName);
  const text = await getSecret(key);
  if (text !== null) return Object(JSON.parse(text));
  if ((await listFailedSecrets()).includes(key)) throw new Error(`${key} cannot be decrypted`);
  return {};
}

/** Deletes the secret when there is nothing to keep. */
export function writeServerSecret(serverName: string, values: SecretValues = {}): Promise<void> {
  const text = secretValuesOf(values).length > 0 ? JSON.stringify(mapSecrets(values, String)) : "";
  return writeSecretOrDelete(keyOf(serverName), text);
}
