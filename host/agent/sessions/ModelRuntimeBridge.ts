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
  /** Used for all requests to model vendors. */
  fetch: typeof fetch;
  /**
   * False if the desktop program may be running on the same data, as when an editor has started the agent. Then the
   * stored choice of a model is not changed.
   */
  ownsData: boolean;
}

/**
 * Prepares the model of a run. It also stores the choice in the agent runtime's own files, for runs that are started
 * elsewhere, such as from an editor.
 */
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
          // Only known limits are stored, not the assumed ones that the run uses.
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

  /** Another model of the run's provider, for a subagent that wants it. Undefined if the catalogue lacks it. */
  ofSameProvider({ provider }: Model, modelId: string): Model | undefined {
    const model = this.#options.models.builtin.model(provider, modelId);
    return model && { ...model, maxTokens: outputBudget(undefined, model.maxTokens, model.contextWindow) };
  }
}

/** The longest answer to ask for, in tokens: at most what the model can give, and less than the context window. */
function outputBudget(requested: number | undefined, modelLimit: number, contextWindow: number): number {
  const limits = [requested, modelLimit, contextWindow - 1];
  return Math.max(1, Math.min(...limits.filter(isPositiveInteger)));
}

function isPositiveInteger(value: number | undefined): value is number {
  return Number.isInteger(value) && (value as number) > 0;
}
