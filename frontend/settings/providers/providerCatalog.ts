/*
 * Lists the providers that the program knows and turns them into the records that the settings
 * keep. `PROVIDER_CONFIGS` is the source: the dialog for adding a provider reads it directly,
 * while `createDefaultProviders` copies each entry into a disabled provider without a key. Both
 * the default models and those known only by id go through `modelFromId`, which works out what
 * they can do.
 */
import {
  deriveUiCaps,
  resolveModelCapabilityProfile,
} from "../../../runtime/models/capabilities/capabilityProfile.ts";
import type { ApiFormat, ProviderConfig, ProviderModel } from "../../../shared/providers.ts";
import { getI18n } from "../../shell/i18n/language.ts";

/**
 * The fixed facts about a known provider. An entry may supply `name` or `models` through a getter,
 * so read them when they are shown instead of keeping the result, or the text stays in the old
 * language.
 */
export interface CatalogProvider {
  readonly name: string;
  readonly apiFormat: ApiFormat;
  /**
   * Also serves to recognize a user's provider: `providerOf` compares it exactly when no provider
   * has the option's id. After a change here, a builtin provider stored under another id with the
   * old address is no longer matched.
   */
  readonly baseUrl: string;
  readonly models: readonly { readonly id: string; readonly label: string }[];
}

/** Model ids with their labels. */
function models(labels: Record<string, string>): CatalogProvider["models"] {
  // The entries keep the order in which they are written above, so the order in the catalogue is
  // also the order of the provider's models.
  return Object.entries(labels).map(([id, label]) => ({ id, label }));
}

/** The providers that the program knows. Translated names are getters, so that they follow the user's language. */
export const PROVIDER_CONFIGS = {
  volcengine: {
    get name() {
      return getI18n().runtime.aiServices.providerVolcengine;
    },
    apiFormat: "openai-compatible",
    baseUrl: "https://ark.cn-beijing.volces.com/api/coding/v3",
    models: models({
      "doubao-seed-2.0-code": "Doubao Seed 2.0 Code",
      "doubao-seed-2.0-pro": "Doubao Seed 2.0 Pro",
      "doubao-seed-2.0-lite": "Doubao Seed 2.0 Lite",
      "doubao-seed-code": "Doubao Seed Code",
      "minimax-m2.5": "MiniMax M2.5",
      "glm-4.7": "GLM-4.7",
      "deepseek-v3.2": "DeepSeek V3.2",
      "kimi-k2.5": "Kimi K2.5",
    }),
  },
  bailian: {
    get name() {
      return getI18n().runtime.aiServices.providerBailian;
    },
    apiFormat: "openai-compatible",
    baseUrl: "https://coding.dashscope.aliyuncs.com/v1",
    models: models({
      "qwen3.5-plus": "Qwen3.5 Plus",
      "qwen3-max": "Qwen3 Max",
      "qwen3.5-flash": "Qwen3.5 Flash",
      "glm-5": "GLM-5",
      "kimi-k2.5": "Kimi K2.5",
      "minimax-m2.5": "MiniMax M2.5",
      "gpt-5.4": "GPT-5.4",
      "gpt-5": "GPT-5",
      "gemini-3.1-pro-preview": "Gemini 3.1 Pro Preview",
      "gemini-3.1-flash-lite-preview": "Gemini 3.1 Flash Lite Preview",
      "claude-4.6-sonnet": "Claude 4.6 Sonnet",
      "claude-4.6-opus": "Claude 4.6 Opus",
    }),
  },
  openai: {
    name: "OpenAI",
    apiFormat: "openai-compatible",
    baseUrl: "https://api.openai.com",
    models: models({
      "gpt-4.1": "GPT-4.1",
      "gpt-4.1-mini": "GPT-4.1 Mini",
      "gpt-4o": "GPT-4o",
      "gpt-4o-mini": "GPT-4o Mini",
    }),
  },
  // The list of models depends on the user's subscription and is read after the sign-in.
  "openai-codex": {
    get name() {
      return getI18n().runtime.aiServices.providerOpenaiCodex;
    },
    apiFormat: "openai-responses",
    baseUrl: "https://chatgpt.com/backend-api",
    models: [],
  },
  deepseek: {
    get name() {
      return getI18n().runtime.aiServices.providerDeepseek;
    },
    apiFormat: "openai-compatible",
    baseUrl: "https://api.deepseek.com",
    models: models({
      "deepseek-v4-pro": "DeepSeek V4 Pro",
      "deepseek-v4-flash": "DeepSeek V4 Flash",
      "deepseek-flash": "DeepSeek V4.1 Flash",
      "deepseek-chat": "DeepSeek V3.2",
      "deepseek-reasoner": "DeepSeek R1",
    }),
  },
  moonshot: {
    get name() {
      return getI18n().runtime.aiServices.providerMoonshot;
    },
    apiFormat: "openai-compatible",
    baseUrl: "https://api.moonshot.cn",
    models: models({
      "moonshot-v1-8k": "Moonshot v1 8K",
      "moonshot-v1-32k": "Moonshot v1 32K",
      "moonshot-v1-128k": "Moonshot v1 128K",
    }),
  },
  zhipu: {
    get name() {
      return getI18n().runtime.aiServices.providerZhipu;
    },
    apiFormat: "openai-compatible",
    baseUrl: "https://open.bigmodel.cn/api/paas/v4",
    // The whole list is a getter here because one label is translated. Each read builds a new
    // array, so don't compare the lists by identity.
    get models() {
      return models({
        "glm-5": "GLM-5",
        "glm-4.7": "GLM-4.7",
        "glm-4.7-flash": getI18n().shellExtras.stores.modelGlm47FlashFree,
        "glm-4.6v": "GLM-4.6V",
      });
    },
  },
  minimax: {
    name: "MiniMax",
    apiFormat: "openai-compatible",
    baseUrl: "https://api.minimaxi.com/v1",
    models: models({
      "MiniMax-M2.7": "MiniMax M2.7",
      "MiniMax-M2.7-highspeed": "MiniMax M2.7 Highspeed",
      "MiniMax-M2.5": "MiniMax M2.5",
      "MiniMax-M2.5-highspeed": "MiniMax M2.5 Highspeed",
    }),
  },
  siliconflow: {
    get name() {
      return getI18n().runtime.aiServices.providerSiliconflow;
    },
    apiFormat: "openai-compatible",
    baseUrl: "https://api.siliconflow.cn",
    models: models({
      "deepseek-ai/DeepSeek-V3.2": "DeepSeek V3.2",
      "Qwen/Qwen2.5-72B-Instruct": "Qwen 2.5 72B",
      "meta-llama/Llama-3.3-70B-Instruct": "Llama 3.3 70B",
    }),
  },
  xiaomi: {
    get name() {
      return getI18n().runtime.aiServices.providerXiaomi;
    },
    apiFormat: "openai-compatible",
    baseUrl: "https://api.xiaomimimo.com/v1",
    models: models({
      "mimo-v2.5-pro": "MiMo V2.5 Pro",
      "mimo-v2.5": "MiMo V2.5",
      "mimo-v2-omni": "MiMo V2 Omni",
      "mimo-v2-flash": "MiMo V2 Flash",
    }),
  },
  openrouter: {
    name: "OpenRouter",
    apiFormat: "openai-compatible",
    baseUrl: "https://openrouter.ai/api/v1",
    models: models({
      "anthropic/claude-opus-4.6": "Claude Opus 4.6",
      "anthropic/claude-sonnet-4.6": "Claude Sonnet 4.6",
      "openai/gpt-5.4": "GPT-5.4",
      "openai/gpt-5.4-pro": "GPT-5.4 Pro",
      "google/gemini-3.1-pro-preview": "Gemini 3.1 Pro Preview",
      "google/gemini-3.1-flash-lite-preview": "Gemini 3.1 Flash Lite Preview",
      "deepseek/deepseek-v3.2": "DeepSeek V3.2",
      "deepseek/deepseek-r1": "DeepSeek R1",
      "mistralai/mistral-large-2512": "Mistral Large",
      "qwen/qwen3.5-plus-02-15": "Qwen 3.5 Plus",
      "moonshotai/kimi-k2.5": "Kimi K2.5",
      "stepfun/step-3.5-flash:free": "Step 3.5 Flash (Free)",
    }),
  },
} satisfies Record<string, CatalogProvider>;

/**
 * `Object.entries` types the ids as plain strings, and the cast gives them back their exact type.
 * The values are the catalogue's own objects, not copies, so a getter inside them still runs at
 * each read and follows the language.
 */
export const catalogProviders = Object.entries(PROVIDER_CONFIGS) as [
  id: keyof typeof PROVIDER_CONFIGS,
  CatalogProvider,
][];

/** The record of a model of which only the id is known. */
export function modelFromId(id: string, label = id): ProviderModel {
  // Only the id goes in, without a provider, so the profile can't reflect anything specific to the
  // provider. The capabilities for the interface are derived from this same profile, which keeps
  // the two in agreement.
  const capabilityProfile = resolveModelCapabilityProfile(id, { tavoWebSearchAvailable: false });
  return { id, label, capabilities: deriveUiCaps(capabilityProfile), capabilityProfile };
}

/**
 * The providers of a fresh installation, all disabled. The position in the catalogue becomes the
 * sort order: volcengine gets 0, bailian 1 and openrouter, the last, 10. Moving an entry therefore
 * changes the default order. The hosted provider uses -1 and so sorts ahead of them.
 */
export function createDefaultProviders(): ProviderConfig[] {
  // Taking the entry apart runs its getters, so the translated texts are stored as plain strings
  // in the language of this moment. A later change of language doesn't reach them, which is why a
  // stored provider can't be found again by its name. Inside the callback, `models` is the entry's
  // list and hides the function of that name.
  return catalogProviders.map(([id, { name, apiFormat, baseUrl, models }], sortOrder) => ({
    id,
    source: "builtin",
    name,
    enabled: false,
    apiFormat,
    baseUrl,
    apiKey: "",
    models: models.map((model) => modelFromId(model.id, model.label)),
    status: "unchecked",
    sortOrder,
    userAdded: false,
  }));
}
