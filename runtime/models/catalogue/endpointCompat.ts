import type { ModelCompat } from "../types.ts";
import { isOfficialOpenAIBaseUrl } from "./builtinProviders.ts";
import { findRuntimeModel } from "./modelLookup.ts";

/** What is sure of a model at an address that is called without a definition from the catalogue. */
export function endpointCompat(baseUrl: string, modelId: string): ModelCompat {
  const isOpenAI = isOfficialOpenAIBaseUrl(baseUrl);
  const known = findRuntimeModel(modelId) ?? findRuntimeModel(modelId.replace(/-\d{4}-\d{2}-\d{2}$/, ""));
  // A model refuses a temperature wherever it is served, and so do all that OpenAI has brought out lately.
  const takesTemperature = known ? known.compat?.supportsTemperature !== false : !isOpenAI;
  return {
    supportsLongCacheRetention: isOpenAI,
    ...(isOpenAI && { maxTokensField: "max_completion_tokens" }),
    ...(!takesTemperature && { supportsTemperature: false }),
  };
}
