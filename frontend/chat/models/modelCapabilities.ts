import { resolveModelCapabilityProfile } from "../../../runtime/models/capabilities/capabilityProfile.ts";
import {
  getRuntimeImageModel,
  isEnterpriseImageGenerationModel,
} from "../../../runtime/models/capabilities/imageGeneration.ts";
import type { ModelCapabilityTag, ProviderConfig, ProviderModel } from "../../../shared/providers.ts";

/** The abilities that the list of models shows for a model, such as reading pictures. */
export function getEffectiveCaps(model: ProviderModel, provider: ProviderConfig): ModelCapabilityTag[] {
  const { visionInput, imageGeneration } = resolveModelCapabilityProfile(model.id, { provider, model });
  return [
    ...(visionInput ? ["vision" as const] : []),
    ...(imageGeneration.supported ? ["image_gen" as const] : []),
  ];
}

/** Models that make pictures and nothing else cannot hold a conversation. */
export function isDedicatedImageGenerationModel(provider: ProviderConfig, modelId: string): boolean {
  return (
    isEnterpriseImageGenerationModel(provider, modelId) ||
    getRuntimeImageModel(provider, modelId) !== undefined
  );
}
