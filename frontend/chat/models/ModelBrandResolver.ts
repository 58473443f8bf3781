/**
 * Model vendors in order of priority: the first with a matching alias wins. Aliases are compared with what `normalized`
 * returns, so they have no capitals, blanks or hyphens.
 */
const BRAND_RULES = [
  { brand: "deepseek", aliases: ["deepseek"] },
  { brand: "kimi", aliases: ["kimi", "moonshot"] },
  { brand: "qwen", aliases: ["qwen", "qwq", "tongyi", "通义"] },
  { brand: "minimax", aliases: ["minimax", "abab"] },
  { brand: "claude", aliases: ["claude", "anthropic"] },
  { brand: "gemini", aliases: ["gemini", "googleai", "palm", "bard"] },
  { brand: "grok", aliases: ["grok", "xai"] },
  { brand: "mistral", aliases: ["mistral", "mixtral", "codestral", "ministral"] },
  { brand: "meta", aliases: ["llama", "metaai"] },
  { brand: "doubao", aliases: ["doubao", "豆包"] },
  { brand: "zhipu", aliases: ["chatglm", "glm", "zhipu", "智谱"] },
  { brand: "cohere", aliases: ["cohere", "commandr"] },
  { brand: "perplexity", aliases: ["perplexity", "sonar"] },
  { brand: "baichuan", aliases: ["baichuan", "百川"] },
  { brand: "hunyuan", aliases: ["hunyuan", "混元"] },
  { brand: "wenxin", aliases: ["wenxin", "ernie", "文心"] },
  { brand: "stepfun", aliases: ["stepfun", "step1", "step2", "阶跃"] },
  { brand: "spark", aliases: ["sparkdesk", "iflytek", "讯飞星火", "星火"] },
  { brand: "internlm", aliases: ["internlm", "书生浦语"] },
  { brand: "sensenova", aliases: ["sensenova", "商汤日日新", "日日新"] },
  { brand: "microsoft", aliases: ["phi3", "phi4", "azureai", "microsoft"] },
  { brand: "gemma", aliases: ["gemma"] },
  { brand: "ai21", aliases: ["jamba", "ai21"] },
  { brand: "nova", aliases: ["amazonnova"] },
  { brand: "bedrock", aliases: ["bedrock"] },
  { brand: "nvidia", aliases: ["nemotron", "nvidia"] },
  { brand: "openai", aliases: ["chatgpt", "openai", "codex", "gpt", "o1", "o3", "o4"] },
] as const;

export type ModelBrand = (typeof BRAND_RULES)[number]["brand"];

interface BrandRule<Brand extends string> {
  brand: Brand;
  aliases: readonly string[];
}

/** Finds out a model's vendor from names. The name of the model itself counts before that of its provider. */
class ModelBrandResolver<Brand extends string> {
  readonly #rules: readonly BrandRule<Brand>[];

  constructor(rules: readonly BrandRule<Brand>[]) {
    this.#rules = rules;
  }

  resolve(modelId: string, label = "", providerName = ""): Brand | null {
    return this.#match(`${modelId} ${label}`) ?? this.#match(providerName);
  }

  #match(names: string): Brand | null {
    const identity = normalized(names);
    return (
      this.#rules.find(({ aliases }) => aliases.some((alias) => identity.includes(alias)))?.brand ?? null
    );
  }
}

export const modelBrandResolver = new ModelBrandResolver<ModelBrand>(BRAND_RULES);

/** Gives the same for "Command-R", "command r" and "command_r". */
function normalized(text: string): string {
  return text.toLowerCase().replace(/[^\p{Letter}\p{Number}]+/gu, "");
}
