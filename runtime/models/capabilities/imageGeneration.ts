/*
 * Decides from a provider and a model id whether, and by which route, images can be made: OpenAI's
 * hosted tool, the catalogue of image models or the enterprise service. To recognise OpenAI's
 * endpoints, the host of the address decides, and the id counts only if there is no host. The
 * functions keep no state and can be called in any order.
 */
import {
  isChatGptHost,
  isOfficialOpenAIBaseUrl,
  resolveRuntimeBuiltinProviderId,
} from "../catalogue/builtinProviders.ts";
import { hostOf } from "../catalogue/hostOf.ts";
import { imageCatalogue } from "../catalogue/imageModels.ts";
import type { ImageModel } from "../types.ts";
import type { ProviderIdentity } from "./ProviderIdentity.ts";

/** The models that may call the image tool of OpenAI's Responses API. */
const HOSTED_IMAGE_GENERATION_MODELS = [
  ...["gpt-5.6", "gpt-5.5", "gpt-5.4-mini", "gpt-5.4-nano", "gpt-5.2", "gpt-5", "gpt-5-nano", "o3"],
  ...["gpt-4.1", "gpt-4.1-mini", "gpt-4.1-nano", "gpt-4o", "gpt-4o-mini"],
];

/**
 * Ids are lowercased before the comparison, so entries must be in lower case.
 */
const ENTERPRISE_IMAGE_MODELS = ["wan2.7-image", "qwen-image-3.0"];

type Provider = ProviderIdentity | undefined;

function supportsOpenAIHostedImageGenerationModel(modelId: string): boolean {
  const id = modelId.trim().toLowerCase();
  // "gpt-4o-2024-08-06" becomes "gpt-4o" and is found. A vendor in front is not removed here.
  return HOSTED_IMAGE_GENERATION_MODELS.includes(id.replace(/-\d{4}-\d{2}-\d{2}$/, ""));
}

/** Whether a model may call OpenAI's image tool. The id may begin with a vendor, as in "openai/gpt-5". */
export function supportsOpenAIHostedImageGenerationModelId(modelId: string): boolean {
  // Trimmed first, because a leading space would keep the pattern from matching at the start. Only
  // one vendor is cut off.
  return supportsOpenAIHostedImageGenerationModel(
    modelId
      .trim()
      .toLowerCase()
      .replace(/^[a-z0-9-]+\//, ""),
  );
}

export function supportsOpenAIHostedImageGeneration(provider: Provider, modelId: string): boolean {
  if (!provider) return false;
  // A relay at another address qualifies too if it speaks this format.
  const speaksResponses = provider.apiFormat?.trim().toLowerCase() === "openai-responses";
  return (
    (speaksResponses || isOfficialOpenAIProvider(provider)) &&
    supportsOpenAIHostedImageGenerationModel(modelId)
  );
}

export function isOfficialOpenAIProvider(provider: Provider): boolean {
  const { id = "", baseUrl = "" } = provider ?? {};
  // A relay whose id is "openai" is thus not taken for OpenAI.
  return hostOf(baseUrl) ? isOfficialOpenAIBaseUrl(baseUrl) : id.trim().toLowerCase() === "openai";
}

export function isChatGPTSubscriptionEndpoint(provider: Provider): boolean {
  const { id = "", baseUrl } = provider ?? {};
  const host = hostOf(baseUrl);
  return host ? isChatGptHost(host) : id.trim().toLowerCase() === "openai-codex";
}

export function getRuntimeImageModel(provider: Provider, modelId: string): ImageModel | undefined {
  const { id, name, baseUrl } = provider ?? {};
  const builtinId = resolveRuntimeBuiltinProviderId({ providerId: id, providerName: name, baseUrl });
  // The id is looked up as written, without trimming or lowercasing.
  return builtinId ? imageCatalogue.get(builtinId)?.get(modelId) : undefined;
}

export function isRuntimeImageGenerationModel(provider: Provider, modelId: string): boolean {
  // Being in the catalogue is not enough; the entry must list images as output.
  return getRuntimeImageModel(provider, modelId)?.output.includes("image") ?? false;
}

export function isEnterpriseImageGenerationModel(provider: Provider, modelId: string): boolean {
  // A missing flag counts as no.
  return provider?.isEnterprise === true && ENTERPRISE_IMAGE_MODELS.includes(modelId.trim().toLowerCase());
}
