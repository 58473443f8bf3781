import { isRecord } from "../../shared/isRecord.ts";
import type { ActiveModelSelection } from "../../shared/providers.ts";
import { getI18n } from "../shell/i18n/language.ts";
import { catalogProviders, modelFromId, PROVIDER_CONFIGS } from "./providers/providerCatalog.ts";

/** Stored settings of any age: nothing about them is sure. */
type Settings = Record<string, unknown>;

/** Each step with the version that its result has; older settings pass every step that is newer than they are. */
const steps: [version: number, step: (settings: Settings) => void][] = [
  [6, repairOldFields],
  [7, switchOffSpecialSkills],
  [8, makeProviderRecords],
  [9, trimProviderTexts],
  [10, dropWebSearchFlag],
  [11, addModelCapabilities],
  [12, markUserProviders],
];

export const SETTINGS_VERSION = 12;

/** Brings stored settings to the current form, in place. */
export function migrateSettings(settings: unknown, version: number): Settings {
  const migrated = record(settings);
  for (const [stepVersion, step] of steps) if (version < stepVersion) step(migrated);
  return migrated;
}

function repairOldFields(settings: Settings): void {
  const versionless = PROVIDER_CONFIGS.zhipu.baseUrl.replace(/\/v4$/, "");
  if (settings.provider === "zhipu" && settings.baseUrl === versionless)
    settings.baseUrl = PROVIDER_CONFIGS.zhipu.baseUrl;
  settings.disabledSkills ??= [];
  settings.disabledAgents ??= [];
  settings.sandboxEnabled ??= true;
  settings.lastUpdateCheck ??= 0;
}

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

/** One selected provider in flat fields becomes a list of provider records. */
function makeProviderRecords(settings: Settings): void {
  const provider = text(settings.provider);
  const model = text(settings.model);
  const customModel = text(settings.customModel);
  const baseUrl = text(settings.baseUrl);
  const activeServiceId = text(settings.activeCustomServiceId);
  const apiKeys = record(settings.apiKeys);
  const services = records(settings.customServices);

  const providers: Settings[] = catalogProviders.map(([id, entry]) => ({
    id,
    source: "builtin",
    name: entry.name,
    enabled: text(apiKeys[id]) !== "" || id === provider,
    apiFormat: entry.apiFormat,
    baseUrl: (id === provider && baseUrl) || entry.baseUrl,
    apiKey: text(apiKeys[id]),
    models: entry.models.map(({ id, label }) => ({ id, label })),
  }));
  const ownEndpoint = { source: "custom", enabled: true, apiFormat: "openai-compatible" };
  for (const service of services) {
    providers.push({
      ...ownEndpoint,
      id: text(service.id),
      name: text(service.name),
      enabled: service.id === activeServiceId,
      baseUrl: text(service.baseUrl),
      apiKey: text(service.apiKey),
      models: [modelNamed(text(service.model))],
    });
  }
  const { migratedCustomProvider, migratedLocalProvider } = getI18n().shellExtras.stores;
  const addMigrated = (id: string, name: string) =>
    providers.push({
      ...ownEndpoint,
      id,
      name,
      baseUrl,
      apiKey: text(apiKeys[provider]),
      models: customModel ? [modelNamed(customModel)] : [],
    });
  if (provider === "custom" && !activeServiceId && baseUrl)
    addMigrated("migrated_custom", migratedCustomProvider);
  if (provider === "local" && baseUrl) addMigrated("migrated_local", migratedLocalProvider);

  settings.providers = providers.map((one, sortOrder) => ({ ...one, status: "unchecked", sortOrder }));
  settings.activeModel = ((): ActiveModelSelection => {
    const activeService = services.find(({ id }) => id === activeServiceId);
    if (activeServiceId)
      return {
        providerId: activeServiceId,
        modelId: activeService ? text(activeService.model) : customModel,
      };
    if (provider === "custom" && baseUrl)
      return { providerId: "migrated_custom", modelId: customModel || model };
    if (provider === "local") return { providerId: "migrated_local", modelId: customModel || model };
    return { providerId: provider, modelId: model === "__custom__" ? customModel : model };
  })();
  settings.recentModels = [];
  for (const field of OLD_PROVIDER_FIELDS) delete settings[field];
}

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
  for (const provider of records(providers)) {
    if (typeof provider.baseUrl === "string") provider.baseUrl = provider.baseUrl.trim();
    if (typeof provider.apiKey === "string") provider.apiKey = provider.apiKey.trim();
  }
}

function dropWebSearchFlag({ providers }: Settings): void {
  const volcengine = records(providers).find(({ id }) => id === "volcengine");
  const capabilities = record(volcengine?.capabilities);
  if (!volcengine || !("webSearch" in capabilities)) return;
  delete capabilities.webSearch;
  if (Object.keys(capabilities).length === 0) delete volcengine.capabilities;
}

function addModelCapabilities({ providers }: Settings): void {
  for (const model of records(providers).flatMap((provider) => records(provider.models))) {
    const { capabilities, capabilityProfile } = modelFromId(text(model.id));
    if (!Array.isArray(model.capabilities) || model.capabilities.length === 0)
      model.capabilities = capabilities;
    model.capabilityProfile ??= capabilityProfile;
  }
}

function markUserProviders({ providers }: Settings): void {
  for (const provider of records(providers)) {
    if (provider.source === "custom" || provider.enabled === true || text(provider.apiKey).trim())
      provider.userAdded = true;
  }
}

function modelNamed(id: string) {
  return { id, label: id };
}

function text(value: unknown): string {
  return typeof value === "string" ? value : "";
}

function record(value: unknown): Settings {
  return isRecord(value) ? value : {};
}

function records(value: unknown): Settings[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}
