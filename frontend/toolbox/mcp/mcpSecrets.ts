import { readSecret, writeSecretOrDelete } from "../../settings/providers/secretStore.ts";
import { mapSecrets, type SecretValues, secretValuesOf } from "./McpServerEntry.ts";

const keyOf = (serverName: string) => `mcp:server:${serverName}:credential`;

/** Empty when the server has no secret. Rejects when it may have one that cannot be read now. */
export async function readServerSecret(serverName: string): Promise<SecretValues> {
  return Object(JSON.parse((await readSecret(keyOf(serverName))) ?? "{}"));
}

/** Deletes the secret when there is nothing to keep. */
export function writeServerSecret(serverName: string, values: SecretValues = {}): Promise<void> {
  const text = secretValuesOf(values).length > 0 ? JSON.stringify(mapSecrets(values, String)) : "";
  return writeSecretOrDelete(keyOf(serverName), text);
}
