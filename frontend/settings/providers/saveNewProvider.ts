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
  /** The models that the provider's endpoint has listed. */
  fetchedModels: ProviderModel[];
  /** The result of testing the connection with the values entered now; null if the user has not tested it. */
  testResult: HealthResult | null;
}

/** Adds a provider. If the user already has a record of it, that one is updated. */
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
    // If the key field is empty, the stored key stays: it may only be unreadable for now.
    updateProvider(id, apiKey.trim() ? settings : others);
  } else id = addProvider({ ...settings, source: catalog ? "builtin" : "custom", apiFormat: option.format });
  changeProvider(id, statusOf(entered.testResult));
}
