import { type ProviderConfig, providerSecretName } from "../../../shared/providers.ts";
import { invoke } from "../../shell/api/invoke.ts";
import type { KeySettings } from "../settingsState.ts";

/** Reads from the host's encrypted store. All functions here reject when the host refuses or can't be reached. */
export function getSecret(key: string): Promise<string | null> {
  return invoke("secret_get", { key });
}

/**
 * Reads an entry like `getSecret`, but rejects when the entry exists and cannot be decrypted now, for instance because
 * the keyring is locked. `getSecret` returns null for it, as if there were none.
 */
export async function readSecret(key: string): Promise<string | null> {
  // Asked before the entry is read. If it were asked afterwards, and the keyring was unlocked in between, an unreadable
  // entry would look like a missing one.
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

/** Stores a provider's key. An empty key deletes it, also the copies that the host keeps for runs without a window. */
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

/** Damaged files of the secret store, which the host has put aside at its start. It reports each only once. */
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
