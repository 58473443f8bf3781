import {
  isChatGPTSubscriptionEndpoint,
  isEnterpriseImageGenerationModel,
  supportsOpenAIHostedImageGeneration,
  supportsOpenAIHostedImageGenerationModelId,
} from "../../../runtime/models/capabilities/imageGeneration.ts";
import { imageGenerationCapabilityRegistry } from "../../../runtime/models/capabilities/imageGenerationModels.ts";
import { resolveRuntimeBuiltinProviderId } from "../../../runtime/models/catalogue/builtinProviders.ts";
import type { RunProvider } from "../../../shared/run.ts";

export type ImageApiStyle = "openai" | "gemini" | "dashscope" | "ark" | "openrouter";

/** The way in which an image model is reached. */
export type ImageGenerationRoute = { apiKey: string; baseUrl: string; model: string } & (
  | /** The pictures come from the image tool of the Responses API. */ { providerId: "openai" }
  | /** Through chat completions, whose answers contain the pictures. */ { providerId: "openai-compatible" }
  | /** Through the vendor's own image API. */ { providerId: "native-image"; apiStyle: ImageApiStyle }
);

/** Finds the way to an image model; undefined if there is none. `supportsModel` may ask the provider for its models. */
export async function resolveImageGenerationRoute(
  { provider, model }: { provider: RunProvider; model: string },
  supportsModel: (providerId: string, modelId: string) => Promise<boolean>,
): Promise<ImageGenerationRoute | undefined> {
  const { id, name, apiKey, baseUrl = "" } = provider;
  if (!apiKey) return undefined;
  const access = { apiKey, baseUrl, model };
  if (supportsOpenAIHostedImageGeneration(provider, model)) return { ...access, providerId: "openai" };
  if (!baseUrl) return undefined;
  if (isEnterpriseImageGenerationModel({ isEnterprise: id === "enterprise" }, model)) {
    return { ...access, providerId: "openai-compatible" };
  }
  const apiStyle = imageGenerationCapabilityRegistry.nativeApi(provider, model);
  if (apiStyle) return { ...access, providerId: "native-image", apiStyle };
  const builtinId = resolveRuntimeBuiltinProviderId({ providerId: id, providerName: name, baseUrl });
  if (builtinId === "openrouter" && (await supportsModel(builtinId, model))) {
    return { ...access, providerId: "native-image", apiStyle: builtinId };
  }
  const isRelayed =
    !isChatGPTSubscriptionEndpoint(provider) && supportsOpenAIHostedImageGenerationModelId(model);
  return isRelayed ? { ...access, providerId: "openai" } : undefined;
}
