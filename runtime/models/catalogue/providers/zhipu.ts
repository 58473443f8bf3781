/*
 * Declares the Zhipu AI entry of the model catalogue, as positional rows on top of the shared
 * compatibility settings with their own `thinkingFormat`.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

/**
 * The id is "zhipuai", not the name of the constant. The last element of a row may be left out, as
 * for "glm-4.5-flash", or hold two numbers instead of three, as for "glm-4.5v".
 */
export const zhipu = catalogueProvider({
  id: "zhipuai",
  name: "Zhipu AI",
  baseUrl: "https://open.bigmodel.cn/api/paas/v4",
  isVendor: true,
  compat: { ...openAiCompatible, thinkingFormat: "deepseek" },
  models: [
    ["glm-4.5-air", "GLM-4.5-Air", "reasoning", 131_072, 98_304, [0.2, 1.1, 0.03]],
    ["glm-4.5-flash", "GLM-4.5-Flash", "reasoning", 131_072, 98_304],
    ["glm-4.5", "GLM-4.5", "reasoning", 131_072, 98_304, [0.6, 2.2, 0.11]],
    ["glm-4.5v", "GLM-4.5V", "vision reasoning", 64_000, 16_384, [0.6, 1.8]],
    ["glm-4.6", "GLM-4.6", "reasoning", 204_800, 131_072, [0.6, 2.2, 0.11]],
    ["glm-4.6v", "GLM-4.6V", "vision reasoning", 128_000, 32_768, [0.3, 0.9]],
    ["glm-4.7-flash", "GLM-4.7-Flash", "reasoning", 200_000, 131_072],
    ["glm-4.7-flashx", "GLM-4.7-FlashX", "reasoning", 200_000, 131_072, [0.07, 0.4, 0.01]],
    ["glm-4.7", "GLM-4.7", "reasoning", 204_800, 131_072, [0.6, 2.2, 0.11]],
    ["glm-5.1", "GLM-5.1", "reasoning", 200_000, 131_072, [1.4, 4.4, 0.26]],
    ["glm-5.2", "GLM-5.2", "reasoning", 1_000_000, 131_072, [1.4, 4.4, 0.26]],
    ["glm-5", "GLM-5", "reasoning", 204_800, 131_072, [1, 3.2, 0.2]],
    ["glm-5v-turbo", "GLM-5V-Turbo", "vision reasoning", 200_000, 131_072, [5, 22, 1.2]],
  ],
});
