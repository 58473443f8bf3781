/*
 * Describes MiniMax's models once and registers them for two hosts, the Chinese and the
 * international one. Both entries use the Anthropic message format, so openAiCompatible is not
 * applied.
 */
import { type CatalogueRow, catalogueProvider } from "../catalogueProvider.ts";

/**
 * The capitals are kept in the ids. A request is put in lower case first, so it misses the map's
 * keys and is found by comparing normalized last parts.
 */
const models: CatalogueRow[] = [
  ["MiniMax-M2.1", "MiniMax-M2.1", "reasoning", 204_800, 131_072, [0.3, 1.2]],
  [
    "MiniMax-M2.5-highspeed",
    "MiniMax-M2.5-highspeed",
    "reasoning",
    204_800,
    131_072,
    [0.6, 2.4, 0.06, 0.375],
  ],
  ["MiniMax-M2.5", "MiniMax-M2.5", "reasoning", 204_800, 131_072, [0.3, 1.2, 0.03, 0.375]],
  [
    "MiniMax-M2.7-highspeed",
    "MiniMax-M2.7-highspeed",
    "reasoning",
    204_800,
    131_072,
    [0.6, 2.4, 0.06, 0.375],
  ],
  ["MiniMax-M2.7", "MiniMax-M2.7", "reasoning", 204_800, 131_072, [0.3, 1.2, 0.06, 0.375]],
  ["MiniMax-M2", "MiniMax-M2", "reasoning", 196_608, 128_000, [0.3, 1.2]],
  ["MiniMax-M3", "MiniMax-M3", "vision reasoning", 1_000_000, 128_000, [0.3, 1.2, 0.06]],
];

const compat = { supportsLongCacheRetention: false };

export const minimaxChina = catalogueProvider({
  id: "minimax-cn",
  name: "MiniMax (China)",
  baseUrl: "https://api.minimaxi.com/anthropic",
  api: "anthropic-messages",
  isVendor: true,
  compat,
  models,
});

/**
 * The Chinese entry stands earlier in the catalogue, so findRuntimeModel returns that one; these
 * models are found through the provider id "minimax".
 */
export const minimax = catalogueProvider({
  id: "minimax",
  name: "MiniMax",
  baseUrl: "https://api.minimax.io/anthropic",
  api: "anthropic-messages",
  isVendor: true,
  compat,
  models,
});
