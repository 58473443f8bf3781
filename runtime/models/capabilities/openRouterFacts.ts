/*
 * Turns one entry of OpenRouter's list into capability facts. The entry comes from
 * getOpenRouterModelMetadata, and its fields are read with care because normalizeCatalog checks
 * nothing but the id.
 */
import { positiveNumber } from "../../../shared/looseValues.ts";
import type { ReasoningKind } from "../../../shared/providers.ts";
import { getOpenRouterModelMetadata } from "./openRouterCatalog.ts";

/** What OpenRouter's list does not tell is absent. */
interface OpenRouterFacts {
  /**
   * False if the lookup found no entry; all other fields are then absent.
   */
  isKnown: boolean;
  contextWindow?: number | undefined;
  maxOutputTokens?: number | undefined;
  vision?: boolean | undefined;
  imageOutput?: boolean | undefined;
  toolUse?: boolean | undefined;
  reasoning?: ReasoningKind | undefined;
}

/** What OpenRouter's list says of a model. */
export function openRouterFacts(modelId: string): OpenRouterFacts {
  const entry = getOpenRouterModelMetadata(modelId);
  if (!entry) return { isKnown: false };
  const { architecture, top_provider, context_length, supported_parameters, reasoning } = entry;
  // The top provider's context limit goes before the model's own, which is only the fallback.
  // Reasoning is never reported as more than "uncontrollable".
  return {
    isKnown: true,
    contextWindow: positiveNumber(top_provider?.context_length) ?? positiveNumber(context_length),
    maxOutputTokens: positiveNumber(top_provider?.max_completion_tokens),
    vision: listMatches(architecture?.input_modalities, /image|vision/i),
    imageOutput: listMatches(architecture?.output_modalities, /image/i),
    toolUse: listMatches(supported_parameters, /^(tools|tool_choice)$/),
    reasoning: reasoning ? "uncontrollable" : undefined,
  };
}

/**
 * Gives undefined if there is no list, so that "not told" stays distinct from false, which an
 * empty list gives.
 */
function listMatches(list: unknown, pattern: RegExp): boolean | undefined {
  return Array.isArray(list) ? list.some((item) => pattern.test(String(item))) : undefined;
}
