import type { ProviderConfig } from "../../../shared/providers.ts";
import { useSettingsStore } from "../settingsStore.ts";
import { firstModelOf, hasUsableActiveModel, reconcileActiveProvider } from "./providerSelection.ts";

/**
 * A change by the user's own hand. When it leaves nothing that can run, the provider's first model is taken into
 * use, or that of another one.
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
