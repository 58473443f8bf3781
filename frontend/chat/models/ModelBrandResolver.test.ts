/*
 * Checks brand lookup by id, label and provider: rule order settles an id with two brands, the
 * model's own names beat the provider's, and unknown names give null.
 */
import { expect, test } from "vitest";
import { modelBrandResolver } from "./ModelBrandResolver.ts";

test.each([
  ["deepseek-r1-distill-qwen-32b", "", "", "deepseek"],
  ["my-endpoint", "", "Moonshot", "kimi"],
  ["my-endpoint", "", "Acme", null],
  ["ep-2025", "Doubao Pro", "", "doubao"],
  ["claude-sonnet", "", "Amazon Bedrock", "claude"],
  ["Command-R", "", "", "cohere"],
  ["phi-3", "", "", "microsoft"],
  ["x", "智谱 4.5", "", "zhipu"],
  ["o3-mini", "", "", "openai"],
])("%s, %s at %s is of %s", (modelId, label, providerName, brand) => {
  expect(modelBrandResolver.resolve(modelId, label, providerName)).toBe(brand);
});
