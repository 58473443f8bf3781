import type { ProviderConfig } from "../../../shared/providers.ts";
import { useSettingsStore } from "../settingsStore.ts";
import { firstModelOf, hasUsableActiveModel } from "./providerSelection.ts";

/** A change by the user's own hand. While nothing else can run, the provider's first model is taken into use. */
export function changeProvider(id: string, patch: Partial<ProviderConfig>): void {
  const { updateProvider, selectModel } = useSettingsStore.getState();
  updateProvider(id, patch);
  const settings = useSettingsStore.getState();
  const { providerId, modelId } = firstModelOf(
    settings.providers.find((one) => one.id === id && one.enabled),
  );
  if (modelId && !hasUsableActiveModel(settings)) selectModel(providerId, modelId);
}
