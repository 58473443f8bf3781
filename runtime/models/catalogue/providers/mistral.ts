/*
 * Describes Mistral's own models. Every id here also matches the pattern in knownWays that sets
 * answersResults, so that setting need not be repeated.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

/**
 * The order of the rows matters for short names. "mistral-small" fits "mistral-small-2506" and
 * "mistral-small-2603", which are equally long, and the sort keeps the earlier row first, so 2506
 * is chosen. The longer "mistral-small-latest" loses. Through endpointCompat, shortToolCallIds
 * also reaches models at this host that are not listed, because it is read from the first entry.
 */
export const mistral = catalogueProvider({
  id: "mistral",
  name: "Mistral AI",
  baseUrl: "https://api.mistral.ai/v1",
  isVendor: true,
  compat: { ...openAiCompatible, supportsUsageInStreaming: false, shortToolCallIds: true },
  models: [
    ["codestral-latest", "Codestral", "", 256_000, 4096, [0.3, 0.9]],
    ["devstral-2512", "Devstral 2", "", 262_144, 262_144, [0.4, 2]],
    ["devstral-latest", "Devstral 2", "", 262_144, 262_144, [0.4, 2]],
    ["devstral-medium-latest", "Devstral 2", "", 262_144, 262_144, [0.4, 2]],
    ["magistral-medium-latest", "Magistral Medium", "reasoning", 128_000, 16_384, [2, 5]],
    ["magistral-small", "Magistral Small", "reasoning", 128_000, 128_000, [0.5, 1.5]],
    ["ministral-8b-latest", "Ministral 8B", "", 128_000, 128_000, [0.1, 0.1]],
    ["mistral-large-2512", "Mistral Large 3", "vision", 262_144, 262_144, [0.5, 1.5]],
    ["mistral-large-latest", "Mistral Large", "vision", 262_144, 262_144, [0.5, 1.5]],
    ["mistral-medium-2508", "Mistral Medium 3.1", "vision", 262_144, 262_144, [0.4, 2]],
    ["mistral-medium-2604", "Mistral Medium 3.5", "vision reasoning", 262_144, 262_144, [1.5, 7.5]],
    ["mistral-small-2506", "Mistral Small 3.2", "vision", 128_000, 16_384, [0.1, 0.3]],
    ["mistral-small-2603", "Mistral Small 4", "vision reasoning", 256_000, 256_000, [0.15, 0.6]],
    ["mistral-small-latest", "Mistral Small", "vision reasoning", 256_000, 256_000, [0.15, 0.6]],
    ["pixtral-large-latest", "Pixtral Large", "vision", 128_000, 128_000, [2, 6]],
  ],
});
