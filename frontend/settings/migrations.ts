/*
 * Brings stored settings of any earlier version to the current form by running a list of small
 * steps over one record. The steps change that record in place and return nothing, so each one
 * sees what the earlier ones left. Step 8 is the turning point: it replaces the single provider of
 * old settings by a list of records, and the later steps work on that list. Because stored values
 * can have any type, the steps read them through helpers such as `textOf` and `recordsIn`.
 */
import { recordOf, recordsIn, textOf } from "../../shared/looseValues.ts";
import type { ActiveModelSelection } from "../../shared/providers.ts";
import { getI18n } from "../shell/i18n/language.ts";
import { catalogProviders, modelFromId, PROVIDER_CONFIGS } from "./providers/providerCatalog.ts";

/** Stored settings of any age. No member is certain to exist or to have the right type. */
type Settings = Record<string, unknown>;

/**
 * The migration steps, each with the version of the settings that it produces. Stored settings pass all steps that are
 * newer than their own version.
 */
const steps: [version: number, step: (settings: Settings) => void][] = [
  [6, repairOldFields],
  [7, switchOffSpecialSkills],
  [8, makeProviderRecords],
  [9, trimProviderTexts],
  [10, dropWebSearchFlag],
  [11, addModelCapabilities],
  [12, markUserProviders],
];

/**
 * Equals the version of the last step, so settings of this version pass none. A new step needs a
 * higher number in the list and the same number here.
 */
export const SETTINGS_VERSION = 12;

/** Brings stored settings to the current form, in place. */
export function migrateSettings(settings: unknown, version: number): Settings {
  const migrated = recordOf(settings);
  // The comparison is strict: settings of version 8 start with step 9. The list must stay in
  // ascending order, since trimming, capabilities and marks need the records of step 8.
  for (const [stepVersion, step] of steps) if (version < stepVersion) step(migrated);
  return migrated;
}

/**
 * `??=` fills what is missing or null and keeps a stored `false` or 0. The Zhipu address is
 * completed just when it equals the catalogue's address without "/v4"; a different address stays.
 */
function repairOldFields(settings: Settings): void {
  const versionless = PROVIDER_CONFIGS.zhipu.baseUrl.replace(/\/v4$/, "");
  if (settings.provider === "zhipu" && settings.baseUrl === versionless)
    settings.baseUrl = PROVIDER_CONFIGS.zhipu.baseUrl;
  settings.disabledSkills ??= [];
  settings.disabledAgents ??= [];
  settings.sandboxEnabled ??= true;
  settings.lastUpdateCheck ??= 0;
}

/**
 * Replaces the list instead of extending it, including the empty one from step 6. Run on newer
 * settings, it would overwrite the user's choice.
 */
function switchOffSpecialSkills(settings: Settings): void {
  settings.disabledSkills = [
    "alert-sop",
    "algorithmic-art",
    "brand-guidelines",
    "canvas-design",
    "claude-api",
    "create-agent",
    "frontend-design",
    "slack-gif-creator",
    "theme-factory",
    "web-artifacts-builder",
    "webapp-testing",
  ];
}

/** Old settings had one provider, in fields such as `baseUrl` and `apiKeys`. Turns them into a list of records. */
function makeProviderRecords(settings: Settings): void {
  const provider = textOf(settings.provider);
  const model = textOf(settings.model);
  const customModel = textOf(settings.customModel);
  const baseUrl = textOf(settings.baseUrl);
  const activeServiceId = textOf(settings.activeCustomServiceId);
  const apiKeys = recordOf(settings.apiKeys);
  const services = recordsIn(settings.customServices);

  // A catalogue provider is enabled if it has a key or was the selected one. The old address
  // belonged to the selected provider, so the others get the catalogue's address.
  const providers: Settings[] = catalogProviders.map(([id, entry]) => ({
    id,
    source: "builtin",
    name: entry.name,
    enabled: textOf(apiKeys[id]) !== "" || id === provider,
    apiFormat: entry.apiFormat,
    baseUrl: (id === provider && baseUrl) || entry.baseUrl,
    apiKey: textOf(apiKeys[id]),
    models: entry.models.map(({ id, label }) => ({ id, label })),
  }));
  // Defaults for endpoints outside the catalogue. They are spread first, so a listed service can
  // replace `enabled` below.
  const ownEndpoint = { source: "custom", enabled: true, apiFormat: "openai-compatible" };
  for (const service of services) {
    providers.push({
      ...ownEndpoint,
      id: textOf(service.id),
      name: textOf(service.name),
      enabled: service.id === activeServiceId,
      baseUrl: textOf(service.baseUrl),
      apiKey: textOf(service.apiKey),
      models: [modelNamed(textOf(service.model))],
    });
  }
  const { migratedCustomProvider, migratedLocalProvider } = getI18n().shellExtras.stores;
  // Makes a record from the old top-level fields. The key was stored under the provider's name,
  // for example `apiKeys.custom`.
  const addMigrated = (id: string, name: string) =>
    providers.push({
      ...ownEndpoint,
      id,
      name,
      baseUrl,
      apiKey: textOf(apiKeys[provider]),
      models: customModel ? [modelNamed(customModel)] : [],
    });
  // With a selected service the endpoint is already in the list, so no second record is made from
  // the address.
  if (provider === "custom" && !activeServiceId && baseUrl)
    addMigrated("migrated_custom", migratedCustomProvider);
  if (provider === "local" && baseUrl) addMigrated("migrated_local", migratedLocalProvider);

  // The order is catalogue, listed services, migrated endpoint; `sortOrder` counts through it from
  // 0.
  settings.providers = providers.map((one, sortOrder) => ({ ...one, status: "unchecked", sortOrder }));
  // The first match wins: a selected service, then an own address, then the local server, then the
  // catalogue. With `activeCustomServiceId` "b" and a service "b" of model "model-b", the result
  // is "b" with "model-b". If no listed service has that id, `customModel` serves as the model.
  settings.activeModel = ((): ActiveModelSelection => {
    const activeService = services.find(({ id }) => id === activeServiceId);
    if (activeServiceId)
      return {
        providerId: activeServiceId,
        modelId: activeService ? textOf(activeService.model) : customModel,
      };
    if (provider === "custom" && baseUrl)
      return { providerId: "migrated_custom", modelId: customModel || model };
    if (provider === "local") return { providerId: "migrated_local", modelId: customModel || model };
    // "__custom__" is no model id but says that the id is in `customModel`.
    return { providerId: provider, modelId: model === "__custom__" ? customModel : model };
  })();
  settings.recentModels = [];
  for (const field of OLD_PROVIDER_FIELDS) delete settings[field];
}

/**
 * The image and web search fields and `apiFormat` are removed without being carried over into the
 * records.
 */
const OLD_PROVIDER_FIELDS = [
  "provider",
  "apiFormat",
  "model",
  "customModel",
  "apiKeys",
  "baseUrl",
  "customServices",
  "activeCustomServiceId",
  "imageGenApiKey",
  "imageGenBaseUrl",
  "imageGenModel",
  "useBuiltinWebSearch",
  "webSearchProvider",
  "webSearchApiKey",
  "webSearchBaseUrl",
];

function trimProviderTexts({ providers }: Settings): void {
  // `recordsIn` hands out the stored records themselves, so assigning to them changes the
  // settings.
  for (const provider of recordsIn(providers)) {
    if (typeof provider.baseUrl === "string") provider.baseUrl = provider.baseUrl.trim();
    if (typeof provider.apiKey === "string") provider.apiKey = provider.apiKey.trim();
  }
}

function dropWebSearchFlag({ providers }: Settings): void {
  const volcengine = recordsIn(providers).find(({ id }) => id === "volcengine");
  const capabilities = recordOf(volcengine?.capabilities);
  // Without this guard, a `capabilities` record that was empty before would be removed too.
  if (!volcengine || !("webSearch" in capabilities)) return;
  delete capabilities.webSearch;
  if (Object.keys(capabilities).length === 0) delete volcengine.capabilities;
}

function addModelCapabilities({ providers }: Settings): void {
  for (const model of recordsIn(providers).flatMap((provider) => recordsIn(provider.models))) {
    const { capabilities, capabilityProfile } = modelFromId(textOf(model.id));
    // An empty list counts as missing: "gpt-4o" with `[]` gets the capabilities known for its id,
    // while a list with entries stays.
    if (!Array.isArray(model.capabilities) || model.capabilities.length === 0)
      model.capabilities = capabilities;
    model.capabilityProfile ??= capabilityProfile;
  }
}

function markUserProviders({ providers }: Settings): void {
  for (const provider of recordsIn(providers)) {
    // Settings of version 9 or later skip the trimming step, so a key of mere spaces is still
    // possible here and must not count.
    if (provider.source === "custom" || provider.enabled === true || textOf(provider.apiKey).trim())
      provider.userAdded = true;
  }
}

function modelNamed(id: string) {
  return { id, label: id };
}
