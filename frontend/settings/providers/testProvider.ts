import { useSettingsStore } from "../settingsStore.ts";
import { checkProviderHealth, statusOf } from "./checkProviderHealth.ts";

/** Tests the provider as it is saved and leaves the outcome in its record. */
export async function testProvider(providerId: string): Promise<void> {
  const { hydrateProviderSecret, updateProvider } = useSettingsStore.getState();
  const find = () => useSettingsStore.getState().providers.find(({ id }) => id === providerId);
  updateProvider(providerId, { status: "checking" });
  if (!find()?.apiKey) await hydrateProviderSecret(providerId);
  const provider = find();
  if (!provider) return;
  const result = await checkProviderHealth(provider);
  // Saving a change to the provider resets its status. This result is then about the old settings, and is dropped.
  if (find()?.status !== "checking") return;
  updateProvider(providerId, statusOf(result));
}
