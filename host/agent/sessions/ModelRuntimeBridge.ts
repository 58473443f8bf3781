import { resolveCapabilities } from "../../../runtime/models/capabilities/capabilityProfile.ts";
import { UNKNOWN_LIMITS } from "../../../runtime/models/ModelRegistry.ts";
import { createTavoProviderRuntime } from "../../../runtime/models/providerRuntime.ts";
import type { Model, StreamFunction } from "../../../runtime/models/types.ts";
import type { RuntimeSettings } from "../../../runtime/resources/RuntimeSettings.ts";
import type { RunConfiguration } from "../../../shared/run.ts";
import type { Models } from "../../models/createModels.ts";
import { ollamaWindow } from "../../models/ollamaWindow.ts";
import { withAcceptedPictures } from "../tools/VisionInputCompatibility.ts";

type RuntimeModelSelection = Pick<
  RunConfiguration,
  "provider" | "model" | "reasoningSupported" | "visionInput" | "contextWindow" | "maxOutputTokens"
>;

interface ModelRuntimeOptions {
  models: Pick<Models, "builtin" | "definitions">;
  settings: RuntimeSettings;
  /** For every call to a model vendor. */
  fetch: typeof fetch;
  /** False beside the desktop program, as in an editor: then the stored choice of a model is read and not changed. */
  ownsData: boolean;
}

/** Prepares the model of a run, and notes it in the agent runtime's own files, for runs that start elsewhere. */
export class ModelRuntimeBridge {
  readonly #options: ModelRuntimeOptions;

  constructor(options: ModelRuntimeOptions) {
    this.#options = options;
  }

  async create(selection: RuntimeModelSelection): Promise<{ model: Model; stream: StreamFunction }> {
    const { models, settings, fetch, ownsData } = this.#options;
    const { provider, model: modelId, contextWindow, maxOutputTokens } = selection;
    const capabilities = resolveCapabilities(modelId, provider);
    const limits = {
      contextWindow: contextWindow ?? capabilities.contextWindow,
      maxTokens: capabilities.maxOutputTokens,
    };
    const runtime = createTavoProviderRuntime(models.builtin, {
      providerId: provider.id,
      providerName: provider.name,
      baseUrl: provider.baseUrl,
      apiKey: provider.apiKey,
      apiFormat: provider.apiFormat,
      model: modelId,
      reasoning: selection.reasoningSupported === true,
      supportsVision: selection.visionInput === true,
      contextWindow: limits.contextWindow ?? UNKNOWN_LIMITS.contextWindow,
      maxTokens: limits.maxTokens ?? UNKNOWN_LIMITS.maxTokens,
    });
    const { apiKey, model } = runtime;
    const { provider: providerId, baseUrl, ...definition } = model;
    if (ownsData)
      await Promise.all([
        models.definitions.save(providerId, {
          name: provider.name || provider.id,
          baseUrl,
          api: model.api,
          apiKey,
          configuredAs: provider.id,
          // Limits that nobody knows stay out of the file.
          models: [{ ...definition, ...limits }],
        }),
        settings.setDefaultModel(providerId, model.id),
      ]);
    return {
      model: {
        ...model,
        findWindow: (signal) => ollamaWindow(provider.baseUrl, modelId, fetch, signal),
        maxTokens: outputBudget(maxOutputTokens, model.maxTokens, model.contextWindow),
      },
      async *stream(called, context, options) {
        const messages = await withAcceptedPictures(called, context.messages);
        yield* runtime.models.stream(called, { ...context, messages }, { ...options, apiKey, fetch });
      },
    };
  }

  /** Another model that a run's stream can call; nothing unless the catalogue lists it for the run's provider. */
  ofSameProvider({ provider }: Model, modelId: string): Model | undefined {
    const model = this.#options.models.builtin.model(provider, modelId);
    return model && { ...model, maxTokens: outputBudget(undefined, model.maxTokens, model.contextWindow) };
  }
}

/** The longest answer to ask for: never more than the model gives, and never the whole context window. */
function outputBudget(requested: number | undefined, modelLimit: number, contextWindow: number): number {
  const limits = [requested, modelLimit, contextWindow - 1];
  return Math.max(1, Math.min(...limits.filter(isPositiveInteger)));
}

function isPositiveInteger(value: number | undefined): value is number {
  return Number.isInteger(value) && (value as number) > 0;
}
