import { type ProviderConfig, providerSecretName } from "../../../shared/providers.ts";
import { invoke } from "../../shell/api/invoke.ts";
import type { KeySettings } from "../settingsState.ts";

/** The host's encrypted store. Everything here rejects when the host can't be reached or refuses. */
export function getSecret(key: string): Promise<string | null> {
  return invoke("secret_get", { key });
}

/** The same, but fails for an entry that a keyring keeps to itself for now: that is not the same as none. */
export async function readSecret(key: string): Promise<string | null> {
  // Asked first: the keyring may open in between.
  const unreadable = await listFailedSecrets();
  const value = await getSecret(key);
  if (value === null && unreadable.includes(key)) throw new Error(`${key} cannot be decrypted`);
  return value;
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

/** An empty key removes it, and with it the copies that runs have left for the agent without a window. */
export async function writeProviderKey(providerId: string, key: string): Promise<void> {
  if (!key) await invoke("tavo_provider_forget_keys", { providerId });
  await writeSecretOrDelete(providerSecretName(providerId), key);
}

export async function clearProviderKeys(providerIds: string[]): Promise<void> {
  await invoke("tavo_provider_forget_keys");
  await invoke("secret_clear_all", { knownKeys: providerIds.map(providerSecretName) });
}

/** The entries that could not be decrypted when the host loaded its store. */
export function listFailedSecrets(): Promise<string[]> {
  return invoke("secret_failed_keys");
}

/** Files of the store that the host could not read at its start, where they lie now. It names them once. */
export function takeDamagedFiles(): Promise<string[]> {
  return invoke("secret_damaged_files");
}

/** Whether the provider's only key is one that could not be decrypted: the keyring was locked, or is another one. */
export function hasUnreadableKey(
  { failedSecretKeys }: Pick<KeySettings, "failedSecretKeys">,
  { id, apiKey }: ProviderConfig,
): boolean {
  return !apiKey && failedSecretKeys.includes(providerSecretName(id));
}
