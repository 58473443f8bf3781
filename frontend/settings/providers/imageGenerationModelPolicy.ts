import type { ActiveModelSelection, ProviderConfig, ProviderModel } from "../../../shared/providers.ts";
import { resolveModelCapabilityProfile } from "./shim.ts";

export interface ImageGenerationCandidate {
  provider: ProviderConfig;
  model: ProviderModel;
  selection: ActiveModelSelection;
}

/** Which models can serve for the agent's pictures. */
export class ImageGenerationModelPolicy {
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

  resolve(
    selection: ActiveModelSelection | undefined,
    providers: readonly ProviderConfig[],
  ): ImageGenerationCandidate | undefined {
    return this.candidates(providers).find(
      (candidate) =>
        candidate.provider.id === selection?.providerId && candidate.model.id === selection.modelId,
    );
  }
}

export const imageGenerationModelPolicy = new ImageGenerationModelPolicy();

function canGenerateImages(provider: ProviderConfig, model: ProviderModel): boolean {
  return resolveModelCapabilityProfile(model.id, { provider, model, tavoWebSearchAvailable: false })
    .imageGeneration.supported;
}
