/*
 * Describes a selection of the models that OpenRouter passes on. It is no vendor and stands last
 * in the catalogue, so findRuntimeModel returns one of these only if no other provider lists the
 * same last part.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

/**
 * knownWays adjusts the settings by model: Claude ids get marksCache, and Gemini 3 ids get
 * signsToolCalls: "openrouter". For "moonshotai/kimi-k2.5" the name first sets wantsThoughtsBack,
 * and the row for this host turns it off again. The suffix ":free" is part of an id, so
 * "step-3.5-flash" does not find that row here.
 */
export const openrouter = catalogueProvider({
  id: "openrouter",
  name: "OpenRouter",
  baseUrl: "https://openrouter.ai/api/v1",
  compat: { ...openAiCompatible, thinkingFormat: "openrouter" },
  models: [
    [
      "anthropic/claude-opus-4.6",
      "Claude Opus 4.6",
      "vision reasoning",
      1_000_000,
      128_000,
      [5, 25, 0.5, 6.25],
    ],
    [
      "anthropic/claude-sonnet-4.6",
      "Claude Sonnet 4.6",
      "vision reasoning",
      1_000_000,
      64_000,
      [3, 15, 0.3, 3.75],
    ],
    ["openai/gpt-5.4", "GPT-5.4", "vision reasoning no-temp", 1_050_000, 128_000, [2.5, 15, 0.25]],
    ["openai/gpt-5.4-pro", "GPT-5.4 Pro", "vision reasoning no-temp", 1_050_000, 128_000, [30, 180]],
    ["google/gemini-3.1-pro-preview", "Gemini 3.1 Pro", "vision reasoning", 1_048_576, 65_536, [2, 12, 0.2]],
    [
      "google/gemini-3.1-flash-lite-preview",
      "Gemini 3.1 Flash Lite",
      "vision reasoning",
      1_048_576,
      65_536,
      [0.25, 1.5, 0.025],
    ],
    ["deepseek/deepseek-v3.2", "DeepSeek V3.2", "reasoning", 164_000, 64_000, [0.27, 0.42]],
    ["deepseek/deepseek-r1", "DeepSeek R1", "reasoning", 164_000, 64_000, [0.5, 2.18]],
    ["mistralai/mistral-large-2512", "Mistral Large 3", "vision", 262_144, 262_144, [0.5, 1.5]],
    ["qwen/qwen3.5-plus-02-15", "Qwen3.5 Plus", "vision reasoning", 1_000_000, 65_536, [0.573, 3.44]],
    ["moonshotai/kimi-k2.5", "Kimi K2.5", "vision reasoning", 262_144, 262_144, [0.6, 3, 0.1]],
    ["stepfun/step-3.5-flash:free", "Step 3.5 Flash", "reasoning", 256_000, 256_000],
  ],
});
