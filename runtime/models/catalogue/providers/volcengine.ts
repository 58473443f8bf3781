/*
 * Describes the Doubao models on Volcano Engine. No row has prices, so their cost is 0, which here
 * means unknown rather than free.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

/**
 * A short name finds the shortest member: "doubao-seed-2.0" gives "doubao-seed-2.0-pro", and
 * "doubao-seed" gives "doubao-seed-1.6".
 */
export const volcengine = catalogueProvider({
  id: "volcengine",
  name: "Volcano Engine",
  baseUrl: "https://ark.cn-beijing.volces.com/api/v3",
  isVendor: true,
  compat: { ...openAiCompatible, thinkingFormat: "deepseek" },
  models: [
    ["doubao-seed-2.0-code", "Doubao Seed 2.0 Code", "vision reasoning", 262_144, 32_768],
    ["doubao-seed-2.0-pro", "Doubao Seed 2.0 Pro", "vision reasoning", 262_144, 32_768],
    ["doubao-seed-2.0-lite", "Doubao Seed 2.0 Lite", "vision reasoning", 262_144, 32_768],
    ["doubao-seed-code", "Doubao Seed Code", "vision reasoning", 262_144, 32_768],
    ["doubao-seed-1.6", "Doubao Seed 1.6", "vision reasoning", 262_144, 32_768],
  ],
});
