import type { ProviderConfig } from "../../../shared/providers.ts";
import { useSettingsStore } from "../settingsStore.ts";
import { firstModelOf, hasUsableActiveModel, reconcileActiveProvider } from "./providerSelection.ts";

/**
 * Applies a change that the user has made to a provider. If no usable model is selected afterwards, it selects the
 * first model of this provider, or of another one.
 */
export function changeProvider(id: string, patch: Partial<ProviderConfig>): void {
  const { updateProvider, selectModel } = useSettingsStore.getState();
  updateProvider(id, patch);
  const { providers, activeModel } = useSettingsStore.getState();
  if (hasUsableActiveModel({ providers, activeModel })) return;
  const changed = firstModelOf(providers.find((one) => one.id === id && one.enabled));
  const next = { providers, activeModel: changed };
  reconcileActiveProvider(next);
  const { providerId, modelId } = next.activeModel;
  if (modelId) selectModel(providerId, modelId);
}
