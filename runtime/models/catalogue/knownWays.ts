import type { ModelCompat } from "../types.ts";
import { hostOf, isAt } from "./hostOf.ts";

/**
 * Where a server, or a model wherever it is served, departs from what most compatible servers take: a row for each
 * fact. Servers go by their host's name or the end of it. All rows that fit count, the later ones more.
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
  // OpenRouter has a form of its own for a model's thoughts.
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
