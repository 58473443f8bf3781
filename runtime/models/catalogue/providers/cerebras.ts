/*
 * Describes the models that Cerebras serves; "effort" on gpt-oss-120b overrides the
 * supportsReasoningEffort: false that openAiCompatible sets for all of them.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

export const cerebras = catalogueProvider({
  id: "cerebras",
  name: "Cerebras",
  baseUrl: "https://api.cerebras.ai/v1",
  compat: openAiCompatible,
  models: [
    ["gpt-oss-120b", "GPT OSS 120B", "reasoning effort", 131_072, 40_960, [0.35, 0.75]],
    ["zai-glm-4.7", "Z.AI GLM-4.7", "reasoning", 131_072, 40_960, [2.25, 2.75]],
  ],
});
