import type { Model, ModelApi, ModelCompat } from "../types.ts";
import { knownWays } from "./knownWays.ts";

/** Where a model differs from a plain text model: "effort" takes a reasoning effort, "no-temp" no temperature. */
type Trait = "vision" | "reasoning" | "effort" | "no-temp";
type Traits = "" | Trait | `${Trait} ${Trait}` | `${Trait} ${Trait} ${Trait}`;

/** Prices are in US dollars for a million tokens: input, output, cache read and cache write. */
export type CatalogueRow = [
  id: string,
  name: string,
  traits: Traits,
  contextWindow: number,
  maxTokens: number,
  prices?: number[],
];

export interface CatalogueProvider {
  id: string;
  name: string;
  baseUrl: string;
  /** Whether the provider makes these models. Its entries are preferred to those of others who only serve them. */
  isVendor: boolean;
  /** The keys are the model ids as the provider writes them. */
  models: ReadonlyMap<string, Model>;
}

/** Settings for servers that imitate OpenAI's chat completions. They lack some of its features. */
export const openAiCompatible: ModelCompat = {
  supportsStore: false,
  supportsDeveloperRole: false,
  supportsReasoningEffort: false,
  supportsStrictMode: false,
  supportsLongCacheRetention: false,
  maxTokensField: "max_tokens",
};

export function catalogueProvider(provider: {
  id: string;
  name: string;
  baseUrl: string;
  api?: ModelApi;
  isVendor?: boolean;
  compat?: ModelCompat;
  models: CatalogueRow[];
}): CatalogueProvider {
  const { id, name, baseUrl, api = "openai-completions", isVendor = false, compat = {}, models } = provider;
  const model = ([
    modelId,
    modelName,
    traits,
    contextWindow,
    maxTokens,
    prices = [],
  ]: CatalogueRow): Model => {
    const has = (trait: Trait) => traits.split(" ").includes(trait);
    const [input = 0, output = 0, cacheRead = 0, cacheWrite = 0] = prices;
    return {
      id: modelId,
      name: modelName,
      api,
      provider: id,
      baseUrl,
      reasoning: has("reasoning"),
      input: has("vision") ? ["text", "image"] : ["text"],
      cost: { input, output, cacheRead, cacheWrite },
      contextWindow,
      maxTokens,
      compat: {
        ...compat,
        ...knownWays(baseUrl, modelId),
        ...(has("effort") && { supportsReasoningEffort: true }),
        ...(has("no-temp") && { supportsTemperature: false }),
      },
    };
  };
  return { id, name, baseUrl, isVendor, models: new Map(models.map((row) => [row[0], model(row)])) };
}
