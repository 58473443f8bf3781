import type { ModelCompat } from "../types.ts";
import { isOfficialOpenAIBaseUrl, resolveRuntimeBuiltinProviderId } from "./builtinProviders.ts";
import { knownWays } from "./knownWays.ts";
import { findRuntimeModel, providerEntries } from "./modelLookup.ts";

/** What is sure of a model at an address that is called without a definition from the catalogue. */
export function endpointCompat(baseUrl: string, modelId: string): ModelCompat {
  return {
    supportsLongCacheRetention: false,
    ...(!takesTemperature(modelId, isOfficialOpenAIBaseUrl(baseUrl)) && { supportsTemperature: false }),
    ...waysOfVendor(baseUrl),
    ...knownWays(baseUrl, modelId),
  };
}

/** A model refuses a temperature wherever it is served, and so do all that OpenAI has brought out lately. */
function takesTemperature(modelId: string, isOpenAI: boolean): boolean {
  const known = findRuntimeModel(modelId) ?? findRuntimeModel(modelId.replace(/-\d{4}-\d{2}-\d{2}$/, ""));
  return known ? known.compat?.supportsTemperature !== false : !isOpenAI;
}

/** A vendor's newest models want the same as those that the catalogue lists. */
function waysOfVendor(baseUrl: string): ModelCompat {
  const vendor = resolveRuntimeBuiltinProviderId({ baseUrl });
  const [listed] = (vendor && providerEntries(vendor)?.values()) || [];
  const { thinkingFormat, shortToolCallIds } = listed?.compat ?? {};
  return { ...(thinkingFormat && { thinkingFormat }), ...(shortToolCallIds && { shortToolCallIds }) };
}
