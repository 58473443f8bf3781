import type { ModelCompat } from "../types.ts";
import { isOfficialOpenAIBaseUrl, resolveRuntimeBuiltinProviderId } from "./builtinProviders.ts";
import { knownWays } from "./knownWays.ts";
import { findRuntimeModel, providerEntries } from "./modelLookup.ts";

/** How to call a model at an address for which the catalogue has no definition. Contains only what is certain. */
export function endpointCompat(baseUrl: string, modelId: string): ModelCompat {
  return {
    supportsLongCacheRetention: false,
    ...(!takesTemperature(modelId, isOfficialOpenAIBaseUrl(baseUrl)) && { supportsTemperature: false }),
    ...waysOfVendor(baseUrl),
    ...knownWays(baseUrl, modelId),
  };
}

/**
 * Whether the model takes a temperature. What the catalogue says of a model holds wherever it is served. A model of
 * OpenAI that the catalogue does not know is a new one, and all new ones refuse a temperature.
 */
function takesTemperature(modelId: string, isOpenAI: boolean): boolean {
  const known = findRuntimeModel(modelId) ?? findRuntimeModel(modelId.replace(/-\d{4}-\d{2}-\d{2}$/, ""));
  return known ? known.compat?.supportsTemperature !== false : !isOpenAI;
}

/** The settings of a vendor's models that the catalogue lists. Models that are too new for it need the same. */
function waysOfVendor(baseUrl: string): ModelCompat {
  const vendor = resolveRuntimeBuiltinProviderId({ baseUrl });
  const [listed] = (vendor && providerEntries(vendor)?.values()) || [];
  const { thinkingFormat, shortToolCallIds } = listed?.compat ?? {};
  return { ...(thinkingFormat && { thinkingFormat }), ...(shortToolCallIds && { shortToolCallIds }) };
}
