import type { ProviderModel } from "../../../shared/providers.ts";
import { useSettingsStore } from "../settingsStore.ts";
import { changeProvider } from "./changeProvider.ts";
import { type HealthResult, statusOf } from "./checkProviderHealth.ts";
import { modelFromId } from "./providerCatalog.ts";
import { type ProviderOption, providerOf } from "./providerOptions.ts";

interface NewProvider {
  name: string;
  baseUrl: string;
  apiKey: string;
  selectedModels: string[];
  /** What the endpoint said about its models. */
  fetchedModels: ProviderModel[];
  /** The test of the connection as it is entered now; null when it was not tested. */
  testResult: HealthResult | null;
}

/** Adds the provider, or updates the record that a cloud provider already has. */
export function saveNewProvider(option: ProviderOption, entered: NewProvider): void {
  const { providers, addProvider, updateProvider } = useSettingsStore.getState();
  const { catalog } = option;
  const models = entered.selectedModels.map(
    (id) =>
      entered.fetchedModels.find((model) => model.id === id) ??
      modelFromId(id, catalog?.models.find((model) => model.id === id)?.label),
  );
  const settings = {
    name: entered.name.trim(),
    enabled: true,
    baseUrl: entered.baseUrl.trim() || catalog?.baseUrl || "",
    apiKey: entered.apiKey,
    models,
    userAdded: true,
  };
  let id = providerOf(option, providers)?.id;
  if (id) {
    const { apiKey, ...others } = settings;
    // Nothing typed in must not delete a stored key that could not be read.
    updateProvider(id, apiKey.trim() ? settings : others);
  } else id = addProvider({ ...settings, source: catalog ? "builtin" : "custom", apiFormat: option.format });
  changeProvider(id, statusOf(entered.testResult));
}
