import type { ModelCompat } from "../types.ts";
import { hostOf, isAt } from "./hostOf.ts";

/**
 * Known differences from what most compatible servers accept, one in each row. A row is about a server, about a model
 * wherever it is served, or about a model on one server. A server is given by its host name or the end of it. All
 * matching rows are applied, and later ones override earlier ones.
 */
const ways: readonly [server: string | undefined, models: RegExp | undefined, ModelCompat][] = [
  [undefined, /deepseek-(v4|flash|reasoner)|kimi-k2(\.\d|-thinking)|mimo-v/i, { wantsThoughtsBack: true }],
  [undefined, /gemini-/i, { signsToolCalls: "google" }],
  [undefined, /(mis|mix|minis|magis|devs|codes|pix)tral/i, { answersResults: true }],
  [
    "api.openai.com",
    undefined,
    { maxTokensField: "max_completion_tokens", supportsLongCacheRetention: true },
  ],
  // OpenRouter has its own form for thoughts and signatures, so this row overrides what the rows above say of a model.
  ["openrouter.ai", undefined, { wantsThoughtsBack: false, signsToolCalls: false }],
  ["openrouter.ai", /gemini-3/i, { signsToolCalls: "openrouter" }],
  ["openrouter.ai", /claude/i, { marksCache: true }],
];

export function knownWays(baseUrl: string, modelId: string): ModelCompat {
  const host = hostOf(baseUrl);
  const fitting = ways.filter(
    ([server, models]) => (!server || isAt(host, server)) && (!models || models.test(modelId)),
  );
  return Object.assign({}, ...fitting.map(([, , compat]) => compat));
}
