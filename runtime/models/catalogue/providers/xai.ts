/*
 * Declares the xAI entry of the model catalogue as plain data for `catalogueProvider`. Each model
 * is a positional row, so its values must keep their order, and the words in third place are
 * separated by blanks.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

export const xai = catalogueProvider({
  id: "xai",
  name: "xAI",
  baseUrl: "https://api.x.ai/v1",
  isVendor: true,
  compat: openAiCompatible,
  models: [
    [
      "grok-4.20-0309-non-reasoning",
      "Grok 4.20 (Non-Reasoning)",
      "vision",
      1_000_000,
      30_000,
      [1.25, 2.5, 0.2],
    ],
    [
      "grok-4.20-0309-reasoning",
      "Grok 4.20 (Reasoning)",
      "vision reasoning",
      1_000_000,
      30_000,
      [1.25, 2.5, 0.2],
    ],
    ["grok-4.3", "Grok 4.3", "vision reasoning", 1_000_000, 30_000, [1.25, 2.5, 0.2]],
    ["grok-build-0.1", "Grok Build 0.1", "vision reasoning", 256_000, 256_000, [1, 2, 0.2]],
  ],
});
