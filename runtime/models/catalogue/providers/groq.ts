/*
 * Describes the models that Groq serves for other makers, so isVendor stays false and a maker's
 * own entry is preferred in findRuntimeModel.
 */
import { catalogueProvider, openAiCompatible } from "../catalogueProvider.ts";

/**
 * Some ids contain a maker's prefix, which belongs to the id. A request for "gpt-oss-20b" still
 * finds its entry, because the last parts are compared.
 */
export const groq = catalogueProvider({
  id: "groq",
  name: "Groq",
  baseUrl: "https://api.groq.com/openai/v1",
  compat: openAiCompatible,
  models: [
    ["llama-3.1-8b-instant", "Llama 3.1 8B", "", 131_072, 131_072, [0.05, 0.08]],
    ["llama-3.3-70b-versatile", "Llama 3.3 70B", "", 131_072, 32_768, [0.59, 0.79]],
    [
      "meta-llama/llama-4-scout-17b-16e-instruct",
      "Llama 4 Scout 17B 16E",
      "vision",
      131_072,
      8192,
      [0.11, 0.34],
    ],
    ["openai/gpt-oss-120b", "GPT OSS 120B", "reasoning effort", 131_072, 65_536, [0.15, 0.6, 0.075]],
    ["openai/gpt-oss-20b", "GPT OSS 20B", "reasoning effort", 131_072, 65_536, [0.075, 0.3, 0.0375]],
    ["qwen/qwen3-32b", "Qwen3-32B", "reasoning", 131_072, 40_960, [0.29, 0.59]],
  ],
});
