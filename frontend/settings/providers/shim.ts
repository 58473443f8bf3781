// temporary, never committed
import type {
  ModelCapabilityProfile,
  ModelCapabilityTag,
  ProviderConfig,
  ProviderModel,
} from "../../../shared/providers.ts";
/**
 * The id is ignored: each model gets the same single tag.
 */
export function deriveUiCaps(_id: string): ModelCapabilityTag[] {
  return ["tool_use"];
}
/**
 * Ignores its arguments too, and marks the fixed answer as a low-confidence fallback.
 */
export function resolveModelCapabilityProfile(
  _id: string,
  _o: {
    provider?: Partial<ProviderConfig>;
    model?: ProviderModel;
    metadata?: unknown;
    tavoWebSearchAvailable?: boolean;
  },
): ModelCapabilityProfile {
  return {
    visionInput: false,
    toolUse: true,
    webSearch: { supported: false },
    imageGeneration: { supported: false },
    reasoning: false,
    toolResultImages: "none",
    source: "fallback",
    confidence: "low",
  };
}
/**
 * Removes all slashes at the end, so `/v1//` becomes `/v1`; slashes elsewhere stay.
 */
export function resolveOpenAIBaseUrl(url: string): string {
  return url.replace(/\/+$/, "");
}
