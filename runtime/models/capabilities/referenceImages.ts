/*
 * Decides whether an image model accepts pictures as input by asking several sources in turn; the
 * first yes ends the search.
 */
import {
  getRuntimeImageModel,
  isChatGPTSubscriptionEndpoint,
  isEnterpriseImageGenerationModel,
  supportsOpenAIHostedImageGeneration,
} from "./imageGeneration.ts";
import { imageGenerationCapabilityRegistry } from "./imageGenerationModels.ts";
import type { ProviderIdentity } from "./ProviderIdentity.ts";

/** Whether an image model takes pictures to start from. */
export function supportsReferenceImageGeneration(provider: ProviderIdentity, modelId: string): boolean {
  const registry = imageGenerationCapabilityRegistry;
  // The registry's limit counts only together with a native API, and a missing limit counts as 0.
  // If no runtime image model is found, its test gives undefined and the last one decides.
  return (
    isEnterpriseImageGenerationModel(provider, modelId) ||
    (registry.nativeApi(provider, modelId) !== undefined &&
      (registry.find(modelId)?.maxReferenceImages ?? 0) > 0) ||
    getRuntimeImageModel(provider, modelId)?.input.includes("image") ||
    (!isChatGPTSubscriptionEndpoint(provider) && supportsOpenAIHostedImageGeneration(provider, modelId))
  );
}
