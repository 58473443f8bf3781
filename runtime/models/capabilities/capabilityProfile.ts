/*
 * Merges what several sources know of a model into one profile. The stored profile is first
 * checked for its origin, then the built-in catalogue and OpenRouter's list are asked, and each
 * member goes down its own chain of sources until one answers. Image generation is the exception:
 * there one yes from several sources is enough. A shorter path answers from the catalogues alone,
 * and the tags for the picker are derived from a finished profile. Nothing is kept between calls
 * here.
 */
import {
  LONG_CONTEXT,
  type ModelCapabilities,
  type ModelCapabilityProfile,
  type ModelCapabilityTag,
  type ProviderModel,
  type ReasoningKind,
  type ToolResultImages,
} from "../../../shared/providers.ts";
import { resolveRuntimeBuiltinProviderId } from "../catalogue/builtinProviders.ts";
import { findRuntimeModel, getRuntimeModelMetadata } from "../catalogue/modelLookup.ts";
import type { Model } from "../types.ts";
import {
  isEnterpriseImageGenerationModel,
  isRuntimeImageGenerationModel,
  supportsOpenAIHostedImageGeneration,
} from "./imageGeneration.ts";
import { imageGenerationCapabilityRegistry } from "./imageGenerationModels.ts";
import { type Metadata, metadataHasImageOutput, metadataHasModality, metadataNumber } from "./metadata.ts";
import { openRouterFacts } from "./openRouterFacts.ts";
import type { ProviderIdentity } from "./ProviderIdentity.ts";

/**
 * Each member that is left out only removes a source; with none given, the id alone is looked up.
 */
export interface CapabilityOptions {
  /**
   * Its address chooses the catalogue for limits, vision and reasoning. Its id and name matter
   * only for image generation.
   */
  provider?: ProviderIdentity;
  /** The model's stored record. Its profile is only one of several sources. */
  model?: Partial<Pick<ProviderModel, "contextWindow" | "capabilities">> & {
    /**
     * Members may be missing, and its source decides whether it is used at all.
     */
    capabilityProfile?: Partial<ModelCapabilityProfile>;
  };
  /** What the provider's own model list says of the model. */
  metadata?: Metadata;
  /** True when absent. */
  tavoWebSearchAvailable?: boolean;
}

/**
 * The limits are left out because they are unknown; callers must not read that as zero.
 */
const FALLBACK_CAPABILITIES: ModelCapabilities = { vision: false, thinking: false, toolResultImages: "none" };

/**
 * What a model can do, from everything that knows it. Each member takes the first source that says anything about
 * it; "false" is an answer too.
 */
export function resolveModelCapabilityProfile(
  modelId: string,
  options: CapabilityOptions = {},
): ModelCapabilityProfile {
  const { provider, model, metadata, tavoWebSearchAvailable = true } = options;
  const stored = trustedProfile(model?.capabilityProfile);
  // A hand-set profile goes first in the chains. One from another source stays in "stored" and
  // mostly goes last, behind fresher answers.
  const manual = stored?.source === "manual" ? stored : undefined;
  const runtime = runtimeCapabilities(provider, modelId);
  const remote = openRouterFacts(modelId);
  // The order of the keys is the rank of the sources, since Object.keys returns them as written. A
  // metadata record counts even if it says nothing useful.
  const sources = {
    manual,
    runtime,
    provider: metadata,
    openrouter: remote.isKnown,
  };
  // Names the highest source that knows the model. Single members may still come from a lower one.
  const source =
    (Object.keys(sources) as (keyof typeof sources)[]).find((name) => sources[name]) ?? "fallback";
  // The chains use ?? so that false ends them; with || a catalogue's "no vision" would be
  // overruled by a lower source. The record's window leads only beside a hand-set profile and
  // otherwise comes after the catalogue and both lists. Tool use has no step for the catalogue,
  // which does not report it. For images in tool results, the stored answer goes first even if it
  // was not set by hand.
  return {
    contextWindow:
      (manual && (model?.contextWindow ?? manual.contextWindow)) ??
      runtime?.contextWindow ??
      metadataNumber(metadata, [
        "context_window",
        "contextWindow",
        "max_context_length",
        "maxContextLength",
      ]) ??
      remote.contextWindow ??
      model?.contextWindow ??
      stored?.contextWindow,
    maxOutputTokens:
      manual?.maxOutputTokens ??
      runtime?.maxOutputTokens ??
      metadataNumber(metadata, ["max_output_tokens", "maxOutputTokens", "output_token_limit"]) ??
      remote.maxOutputTokens ??
      stored?.maxOutputTokens,
    visionInput:
      manual?.visionInput ??
      runtime?.vision ??
      metadataHasModality(metadata, ["vision", "image", "multimodal"]) ??
      remote.vision ??
      stored?.visionInput ??
      (model?.capabilities?.includes("vision") || isNamedAfterVision(modelId)),
    toolUse: manual?.toolUse ?? remote.toolUse ?? stored?.toolUse ?? true,
    webSearch: tavoWebSearchAvailable ? { supported: true, via: "tavo_function" } : { supported: false },
    imageGeneration: manual
      ? (manual.imageGeneration ?? { supported: false })
      : imageGeneration(modelId, { provider, metadata, stored, imageOutput: remote.imageOutput }),
    reasoning: manual?.reasoning ?? runtime?.thinking ?? remote.reasoning ?? stored?.reasoning ?? false,
    toolResultImages: stored?.toolResultImages ?? runtime?.toolResultImages ?? imagesOfResults(remote.vision),
    source,
    confidence: source === "fallback" ? "low" : "high",
  };
}

/** What the catalogues know of a model. What the provider itself says of it is left out. */
export function resolveCapabilities(modelId: string, provider?: ProviderIdentity): ModelCapabilities {
  // Here one source answers for all members. Gaps in a catalogue entry are not filled from
  // OpenRouter, as they are in the profile.
  return runtimeCapabilities(provider, modelId) ?? openRouterCapabilities(modelId) ?? FALLBACK_CAPABILITIES;
}

/** The tags that the model picker shows. */
export function deriveUiCaps(profile: ModelCapabilityProfile): ModelCapabilityTag[] {
  // The tags keep this order. An unknown window counts as 0 and so never earns "long_context".
  const tags: [ModelCapabilityTag, boolean][] = [
    ["vision", profile.visionInput],
    ["tool_use", profile.toolUse],
    ["image_gen", profile.imageGeneration.supported],
    ["thinking", profile.reasoning !== false],
    ["long_context", (profile.contextWindow ?? 0) >= LONG_CONTEXT],
  ];
  return tags.filter(([, applies]) => applies).map(([tag]) => tag);
}

function runtimeCapabilities(
  provider: ProviderIdentity | undefined,
  modelId: string,
): ModelCapabilities | undefined {
  // Identified by the address alone: a relay that is named after a vendor may serve the model with other limits.
  const builtinId = resolveRuntimeBuiltinProviderId({ baseUrl: provider?.baseUrl });
  // With a known address only that provider's catalogue is searched, and a miss is final. Trying
  // the others would give the model limits that belong to another provider.
  const entry = builtinId ? getRuntimeModelMetadata(builtinId, modelId) : findRuntimeModel(modelId);
  return entry && mapRuntimeSnapshot(entry);
}

function mapRuntimeSnapshot(entry: Model): ModelCapabilities {
  const vision = entry.input.includes("image");
  // "thinking" is false for a model that does not reason, and otherwise the way to control it.
  return {
    vision,
    thinking: entry.reasoning && reasoningKind(entry),
    toolResultImages: imagesOfResults(vision),
    maxOutputTokens: entry.maxTokens,
    contextWindow: entry.contextWindow,
  };
}

/**
 * The API decides first, and the thinking format counts only if the API names neither family. A
 * model without a format reasons but cannot be steered. Every format except "openrouter" ends as
 * "qwen", so a new one lands there too unless it gets its own line.
 */
function reasoningKind({ api, compat }: Model): ReasoningKind {
  if (api.includes("anthropic")) return "anthropic";
  if (api.includes("responses")) return "openai-reasoning";
  if (!compat?.thinkingFormat) return "uncontrollable";
  return compat.thinkingFormat === "openrouter" ? "openai-reasoning" : "qwen";
}

/**
 * Once the list knows the model, its silence on vision or reasoning becomes false. The profile
 * reads the same facts without these defaults, so that lower sources can still answer.
 */
function openRouterCapabilities(modelId: string): ModelCapabilities | undefined {
  const {
    isKnown,
    vision = false,
    reasoning = false,
    maxOutputTokens,
    contextWindow,
  } = openRouterFacts(modelId);
  // Undefined, not a record full of "no", lets the caller go on to its fallback.
  if (!isKnown) return undefined;
  return {
    vision,
    thinking: reasoning,
    toolResultImages: imagesOfResults(vision),
    maxOutputTokens,
    contextWindow,
  };
}

/**
 * Unknown vision counts as none.
 */
function imagesOfResults(vision = false): ToolResultImages {
  return vision ? "workaround" : "none";
}

/** For models in no list: whether the name tells that they see pictures, as in "qwen3-vl-plus" or "llava:13b". */
function isNamedAfterVision(modelId: string): boolean {
  // "vl" and "omni" count only if no letter follows, since they also begin other words. The i flag
  // covers that test too, so "VLLM" is refused like "vllm".
  return /vision|llava|(vl|omni)(?![a-z])/i.test(modelId);
}

/** The stored profile, but only if it came from a real source. One that was only guessed is worked out anew. */
function trustedProfile(
  stored: Partial<ModelCapabilityProfile> | undefined,
): Partial<ModelCapabilityProfile> | undefined {
  // A profile without a source is dropped as well, because the empty text is not in the list.
  return ["manual", "runtime", "provider", "openrouter"].includes(stored?.source ?? "") ? stored : undefined;
}

/**
 * Called only when no hand-set profile exists, since that one settles the matter alone.
 */
function imageGeneration(
  modelId: string,
  known: Pick<CapabilityOptions, "provider" | "metadata"> & {
    stored: Partial<ModelCapabilityProfile> | undefined;
    imageOutput: boolean | undefined;
  },
): ModelCapabilityProfile["imageGeneration"] {
  const { provider, metadata, stored, imageOutput } = known;
  // Comes first because it has a route of its own; further down it would be reported as the
  // provider's.
  if (supportsOpenAIHostedImageGeneration(provider, modelId))
    return { supported: true, via: "openai_hosted" };
  const earlier = stored?.imageGeneration;
  // Joined with ||, so a source that says false does not silence the next one.
  const isSupported =
    isRuntimeImageGenerationModel(provider, modelId) ||
    isEnterpriseImageGenerationModel(provider, modelId) ||
    imageGenerationCapabilityRegistry.nativeApi(provider, modelId) !== undefined ||
    metadataHasImageOutput(metadata) ||
    imageOutput ||
    earlier?.supported ||
    provider?.capabilities?.imageGen;
  if (!isSupported) return { supported: false };
  // The stored route is kept only if the stored profile said yes. Otherwise, or if it names no
  // route, the provider's own is assumed.
  return { supported: true, via: (earlier?.supported && earlier.via) || "provider_builtin" };
}
