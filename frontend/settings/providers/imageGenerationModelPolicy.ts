import { resolveModelCapabilityProfile } from "../../../runtime/models/capabilities/capabilityProfile.ts";
import {
  isEnterpriseImageGenerationModel,
  supportsOpenAIHostedImageGeneration,
} from "../../../runtime/models/capabilities/imageGeneration.ts";
import { imageGenerationCapabilityRegistry } from "../../../runtime/models/capabilities/imageGenerationModels.ts";
import { resolveRuntimeBuiltinProviderId } from "../../../runtime/models/catalogue/builtinProviders.ts";
import type { ActiveModelSelection, ProviderConfig, ProviderModel } from "../../../shared/providers.ts";

interface ImageGenerationCandidate {
  provider: ProviderConfig;
  model: ProviderModel;
  selection: ActiveModelSelection;
}

/** Decides which models the agent can use to make pictures. */
class ImageGenerationModelPolicy {
  candidates(providers: readonly ProviderConfig[]): ImageGenerationCandidate[] {
    return providers
      .filter(({ enabled }) => enabled)
      .sort((one, other) => one.sortOrder - other.sortOrder)
      .flatMap((provider) =>
        provider.models
          .filter((model) => canGenerateImages(provider, model))
          .map((model) => ({ provider, model, selection: { providerId: provider.id, modelId: model.id } })),
      );
  }

  /** The model that the user has chosen or, if it cannot make pictures now, the first one that can. */
  choose(
    selection: ActiveModelSelection | undefined,
    providers: readonly ProviderConfig[],
  ): ImageGenerationCandidate | undefined {
    return this.resolve(selection, providers) ?? this.candidates(providers)[0];
  }

  resolve(
    selection: ActiveModelSelection | undefined,
    providers: readonly ProviderConfig[],
  ): ImageGenerationCandidate | undefined {
    if (!selection) return undefined;
    const provider = providers.find(({ id, enabled }) => enabled && id === selection.providerId);
    const model = provider?.models.find(
      (one) => one.id === selection.modelId && canGenerateImages(provider, one),
    );
    return provider && model && { provider, model, selection };
  }
}

export const imageGenerationModelPolicy = new ImageGenerationModelPolicy();

/** Whether the model can make pictures, and the host knows the provider's API for that. */
function canGenerateImages(provider: ProviderConfig, model: ProviderModel): boolean {
  const hasApiOfOwn =
    isEnterpriseImageGenerationModel(provider, model.id) ||
    imageGenerationCapabilityRegistry.nativeApi(provider, model.id) !== undefined;
  const mayBeHosted =
    supportsOpenAIHostedImageGeneration(provider, model.id) ||
    Object(model.capabilityProfile?.imageGeneration).via === "openai_hosted";
  // First rule out the models for which no way to make pictures is known. The full check below takes too long at the
  // start of a run, since some providers list hundreds of models.
  if (!hasApiOfOwn && !mayBeHosted && !isOpenRouter(provider)) return false;
  const { imageGeneration } = resolveModelCapabilityProfile(model.id, {
    provider,
    model,
    tavoWebSearchAvailable: false,
  });
  const isCapable =
    imageGeneration.supported || imageGenerationCapabilityRegistry.find(model.id) !== undefined;
  const isHosted = imageGeneration.supported && imageGeneration.via === "openai_hosted";
  return isCapable && (isHosted || hasApiOfOwn || isOpenRouter(provider));
}

function isOpenRouter({ id, name, baseUrl }: ProviderConfig): boolean {
  return resolveRuntimeBuiltinProviderId({ providerId: id, providerName: name, baseUrl }) === "openrouter";
}
