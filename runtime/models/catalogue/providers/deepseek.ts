/*
 * Describes DeepSeek's own models. As a vendor's entries, they are what findRuntimeModel returns
 * for these ids on unknown endpoints.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

/**
 * The ids matter beyond the lookup: knownWays sets wantsThoughtsBack for each of these except
 * "deepseek-chat". The short name "deepseek-v4" finds "deepseek-v4-pro", the shorter of two.
 */
export const deepseek = catalogueProvider({
  id: "deepseek",
  name: "DeepSeek",
  baseUrl: "https://api.deepseek.com/v1",
  isVendor: true,
  compat: { ...openAiCompatible, thinkingFormat: "deepseek" },
  models: [
    ["deepseek-chat", "DeepSeek Chat", "", 1_000_000, 384_000, [0.14, 0.28, 0.0028]],
    ["deepseek-reasoner", "DeepSeek Reasoner", "reasoning", 1_000_000, 384_000, [0.14, 0.28, 0.0028]],
    ["deepseek-flash", "DeepSeek V4.1 Flash", "reasoning", 1_000_000, 384_000, [0.14, 0.28, 0.0028]],
    ["deepseek-v4-flash", "DeepSeek V4 Flash", "reasoning", 1_000_000, 384_000, [0.14, 0.28, 0.0028]],
    ["deepseek-v4-pro", "DeepSeek V4 Pro", "reasoning", 1_000_000, 384_000, [0.435, 0.87, 0.003625]],
  ],
});
