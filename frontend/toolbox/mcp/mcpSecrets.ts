import { readSecret, writeSecretOrDelete } from "../../settings/providers/secretStore.ts";
import { mapSecrets, type SecretValues, secretValuesOf } from "./McpServerEntry.ts";

const keyOf = (serverName: string) => `mcp:server:${serverName}:credential`;

/** Empty if the server has no secret. Rejects if it may have one that cannot be read at the moment. */
export async function readServerSecret(serverName: string): Promise<SecretValues> {
  return Object(JSON.parse((await readSecret(keyOf(serverName))) ?? "{}"));
}

/** Deletes the server's secret if there is no value to keep. */
export function writeServerSecret(serverName: string, values: SecretValues = {}): Promise<void> {
  const text = secretValuesOf(values).length > 0 ? JSON.stringify(mapSecrets(values, String)) : "";
  return writeSecretOrDelete(keyOf(serverName), text);
}
