/*
 * Describes Moonshot's models once and registers them for the Chinese and the international host,
 * with the same settings.
 */
import { type CatalogueRow, catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

/**
 * Rows without prices get a cost of 0. "moonshot-v1" finds the 8K model, whose id is the shortest,
 * but "kimi-k2" has only 7 characters and finds nothing. Where "no-temp" is set, endpointCompat
 * leaves out the temperature for that model on other servers too, since it looks the id up in the
 * whole catalogue.
 */
const models: CatalogueRow[] = [
  ["moonshot-v1-8k", "Moonshot v1 8K", "", 8192, 8192],
  ["moonshot-v1-32k", "Moonshot v1 32K", "", 32_768, 32_768],
  ["moonshot-v1-128k", "Moonshot v1 128K", "", 131_072, 131_072],
  ["kimi-k2-0905-preview", "Kimi K2 0905", "", 262_144, 262_144, [0.6, 2.5, 0.15]],
  ["kimi-k2-thinking-turbo", "Kimi K2 Thinking Turbo", "reasoning", 262_144, 262_144, [1.15, 8, 0.15]],
  ["kimi-k2-thinking", "Kimi K2 Thinking", "reasoning", 262_144, 262_144, [0.6, 2.5, 0.15]],
  ["kimi-k2-turbo-preview", "Kimi K2 Turbo", "", 262_144, 262_144, [2.4, 10, 0.6]],
  ["kimi-k2.5", "Kimi K2.5", "vision reasoning no-temp", 262_144, 262_144, [0.6, 3, 0.1]],
  ["kimi-k2.6", "Kimi K2.6", "vision reasoning no-temp", 262_144, 262_144, [0.95, 4, 0.16]],
];

export const moonshotChina = catalogueProvider({
  id: "moonshotai-cn",
  name: "Moonshot AI (China)",
  baseUrl: "https://api.moonshot.cn/v1",
  isVendor: true,
  compat: { ...openAiCompatible, thinkingFormat: "deepseek" },
  models,
});

export const moonshot = catalogueProvider({
  id: "moonshotai",
  name: "Moonshot AI",
  baseUrl: "https://api.moonshot.ai/v1",
  isVendor: true,
  compat: { ...openAiCompatible, thinkingFormat: "deepseek" },
  models,
});
