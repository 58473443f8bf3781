import {
  resolveOpenAIBaseUrl,
  resolveRuntimeBuiltinProviderId,
  sanitizeRuntimeProviderId,
} from "./catalogue/builtinProviders.ts";
import { endpointCompat } from "./catalogue/endpointCompat.ts";
import { hostOf } from "./catalogue/hostOf.ts";
import { anthropic } from "./catalogue/providers/anthropic.ts";
import type { ModelRegistry } from "./ModelRegistry.ts";
import { streamModel } from "./streaming/streamModel.ts";
import type { Model, ModelApi, ModelCompat } from "./types.ts";

/** A configured provider and one of its models. */
export interface ProviderRuntimeOptions {
  providerId?: string | undefined;
  providerName?: string | undefined;
  baseUrl: string;
  apiKey?: string | undefined;
  /** "openai-responses"; anything else means chat completions. */
  apiFormat: string;
  model: string;
  reasoning: boolean;
  supportsVision: boolean;
  contextWindow: number;
  maxTokens: number;
}

/** What it takes to call one model: `models.stream(model, context, { apiKey, … })`. */
export interface ProviderRuntime {
  api: ModelApi;
  model: Model;
  models: ModelRegistry;
  /** Pass it with every call. If it is undefined, the provider's stored credential is used. */
  apiKey: string | undefined;
  builtinProviderId?: string;
}

/** Takes the built-in definition of a model where there is one, else what every compatible server understands. */
export function createTavoProviderRuntime(
  builtin: ModelRegistry,
  options: ProviderRuntimeOptions,
): ProviderRuntime {
  const model = findBuiltinModel(builtin, options);
  if (!model) return createCustomRuntime(builtin, options);
  const { api, provider: builtinProviderId } = model;
  return { api, model, models: builtin, apiKey: options.apiKey || undefined, builtinProviderId };
}

/** The built-in definition of a configured provider's model. Undefined if the catalogue has none. */
function findBuiltinModel(builtin: ModelRegistry, options: ProviderRuntimeOptions): Model | undefined {
  const providerId = resolveRuntimeBuiltinProviderId(options);
  if (!providerId) return undefined;
  return builtin.model(providerId, options.model) ?? subscriptionModel(builtin, providerId, options);
}

/**
 * A ChatGPT subscription may offer models that the catalogue does not list yet. They are called like its other models.
 */
function subscriptionModel(
  builtin: ModelRegistry,
  providerId: string,
  options: ProviderRuntimeOptions,
): Model | undefined {
  if (providerId !== "openai-codex") return undefined;
  const template = builtin.provider(providerId)?.models[0];
  return template && { ...template, ...describedModel(options) };
}

function describedModel({
  model,
  reasoning,
  supportsVision,
  contextWindow,
  maxTokens,
}: ProviderRuntimeOptions) {
  const input: Model["input"] = supportsVision ? ["text", "image"] : ["text"];
  return { id: model, name: model, reasoning, input, contextWindow, maxTokens };
}

function createCustomRuntime(builtin: ModelRegistry, options: ProviderRuntimeOptions): ProviderRuntime {
  const { providerId, providerName, apiKey } = options;
  const { api, baseUrl } = endpointOf(options);
  const provider = sanitizeRuntimeProviderId(providerId || providerName || "custom");
  const model: Model = {
    ...describedModel(options),
    api,
    provider,
    baseUrl,
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    compat: customCompat(api, baseUrl, options),
  };
  const models = builtin.copy();
  models.add({
    id: provider,
    name: providerName || providerId || "Tavo custom provider",
    baseUrl,
    models: [model],
    keySource: {
      name: providerName || "Tavo provider key",
      resolve: async () => (apiKey ? { apiKey, source: "TavoAgent runtime configuration" } : undefined),
    },
    stream: streamModel,
  });
  return { api, model, models, apiKey };
}

function endpointOf({ apiFormat, baseUrl }: ProviderRuntimeOptions): Pick<Model, "api" | "baseUrl"> {
  const root = resolveOpenAIBaseUrl(baseUrl);
  if (apiFormat === "openai-responses") return { api: apiFormat, baseUrl: root };
  // Anthropic also accepts chat completions, but caches nothing of them. A day's work would cost five times as much.
  if (hostOf(root) === hostOf(anthropic.baseUrl))
    return { api: "anthropic-messages", baseUrl: anthropic.baseUrl };
  return { api: "openai-completions", baseUrl: root };
}

/** What to expect of a compatible server that nobody knows more about. */
function customCompat(
  api: ModelApi,
  baseUrl: string,
  { model, reasoning }: Pick<ProviderRuntimeOptions, "model" | "reasoning">,
): ModelCompat {
  if (api === "anthropic-messages") return {};
  const common: ModelCompat = { supportsDeveloperRole: false, supportsStrictMode: false };
  if (api === "openai-responses") return { ...common, ...endpointCompat(baseUrl, model) };
  return {
    ...common,
    supportsStore: false,
    supportsReasoningEffort: reasoning,
    supportsUsageInStreaming: true,
    // Some gateways end a complete answer without a finish reason.
    supportsFinishReason: false,
    maxTokensField: "max_tokens",
    ...endpointCompat(baseUrl, model),
  };
}
