/*
 * Declares the Xiaomi MiMo entry of the model catalogue, with one positional row for each model.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

/**
 * `thinkingFormat` must stay after the spread to win over the shared settings, which the copy
 * leaves unchanged for other providers.
 */
export const xiaomi = catalogueProvider({
  id: "xiaomi",
  name: "Xiaomi MiMo",
  baseUrl: "https://api.xiaomimimo.com/v1",
  isVendor: true,
  compat: { ...openAiCompatible, thinkingFormat: "deepseek" },
  models: [
    ["mimo-v2-flash", "MiMo-V2-Flash", "reasoning", 262_144, 65_536, [0.14, 0.28, 0.0028]],
    ["mimo-v2-omni", "MiMo-V2-Omni", "vision reasoning", 262_144, 131_072, [0.14, 0.28, 0.0028]],
    ["mimo-v2-pro", "MiMo-V2-Pro", "reasoning", 1_048_576, 131_072, [0.435, 0.87, 0.0036]],
    ["mimo-v2.5-pro", "MiMo-V2.5-Pro", "reasoning", 1_048_576, 131_072, [0.435, 0.87, 0.0036]],
    ["mimo-v2.5", "MiMo-V2.5", "vision reasoning", 1_048_576, 131_072, [0.14, 0.28, 0.0028]],
  ],
});
