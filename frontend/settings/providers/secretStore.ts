import type { ProviderConfig } from "../../../shared/providers.ts";
import { invoke } from "../../shell/api/invoke.ts";
import type { KeySettings } from "../settingsState.ts";

/** The host's encrypted store. Everything here rejects when the host can't be reached or refuses. */
export function getSecret(key: string): Promise<string | null> {
  return invoke("secret_get", { key });
}

export async function setSecret(key: string, value: string): Promise<void> {
  await invoke("secret_set", { key, value });
}

async function deleteSecret(key: string): Promise<void> {
  await invoke("secret_delete", { key });
}

export function writeSecretOrDelete(key: string, value: string): Promise<void> {
  return value ? setSecret(key, value) : deleteSecret(key);
}

export async function clearAllSecrets(knownKeys: string[]): Promise<void> {
  await invoke("secret_clear_all", { knownKeys });
}

/** The entries that could not be decrypted when the host loaded its store. */
export function listFailedSecrets(): Promise<string[]> {
  return invoke("secret_failed_keys");
}

/** Whether the provider's only key is one that could not be decrypted: the keyring was locked, or is another one. */
export function hasUnreadableKey(
  { failedSecretKeys }: Pick<KeySettings, "failedSecretKeys">,
  { id, apiKey }: ProviderConfig,
): boolean {
  return !apiKey && failedSecretKeys.includes(providerSecretName(id));
}

/** The entry of a provider's key. The host reads the same entries when it runs without a window. */
export function providerSecretName(providerId: string): string {
  return `provider:${providerId}`;
}
