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

/** Which models can serve for the agent's pictures. */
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

  /** What the user has chosen, else the first that can serve. */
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

/** A picture needs a model that makes some and an API through which the host can ask this provider for it. */
function canGenerateImages(provider: ProviderConfig, model: ProviderModel): boolean {
  const hasApiOfOwn =
    isEnterpriseImageGenerationModel(provider, model.id) ||
    imageGenerationCapabilityRegistry.nativeApi(provider, model.id) !== undefined;
  const mayBeHosted =
    supportsOpenAIHostedImageGeneration(provider, model.id) ||
    Object(model.capabilityProfile?.imageGeneration).via === "openai_hosted";
  // At the start of a run there is no time to judge a relay's hundreds of models in full.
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
