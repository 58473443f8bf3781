/*
 * Checks how addresses, names and model ids as people write them are mapped to built-in providers,
 * API roots and catalogue entries. The tests run against the real catalogue, so a change of its
 * rows or their order can change the expected results.
 */
import { expect, test } from "vitest";
import {
  resolveOpenAIBaseUrl,
  resolveRuntimeBuiltinProviderId,
  sanitizeRuntimeProviderId,
} from "./builtinProviders.ts";
import { findRuntimeModel, getRuntimeModelMetadata } from "./modelLookup.ts";

// Hosts must match exactly, apart from case, so "eu.api.openai.com" belongs to nobody. Without a
// scheme there is no host at all. The MiniMax host counts only with a path that ends in
// "/anthropic".
test.each([
  ["https://api.openai.com", "openai"],
  ["https://API.DeepSeek.com/v1/", "deepseek"],
  ["https://openrouter.ai/api/v1", "openrouter"],
  ["https://api.moonshot.cn", "moonshotai-cn"],
  ["https://api.moonshot.ai/v1", "moonshotai"],
  ["https://api.xiaomimimo.com/v1", "xiaomi"],
  ["https://api.minimaxi.com/anthropic", "minimax-cn"],
  ["https://api.minimax.io/Anthropic/", "minimax"],
  ["https://api.minimax.io/v1", undefined],
  ["https://api.x.ai/v1", "xai"],
  ["https://api.groq.com/openai/v1", "groq"],
  ["https://api.cerebras.ai/v1", "cerebras"],
  ["https://api.together.xyz/v1", "together"],
  ["https://api.mistral.ai/v1", "mistral"],
  ["https://api.fireworks.ai/inference/v1", "fireworks"],
  ["https://generativelanguage.googleapis.com/v1beta/openai", "google"],
  ["https://chatgpt.com/backend-api", "openai-codex"],
  ["https://api.anthropic.com", undefined],
  ["https://eu.api.openai.com", undefined],
  ["api.openai.com", undefined],
  ["", undefined],
])("the address %s belongs to %s", (baseUrl, expected) => {
  // The id and name say DeepSeek in every row, which shows that they do not influence the result.
  expect(resolveRuntimeBuiltinProviderId({ providerId: "deepseek", providerName: "DeepSeek", baseUrl })).toBe(
    expected,
  );
});

// A blank address counts as none, so the name may decide. "relay.example/v1" has no readable host
// but is not blank, so the name is ignored. "Codexa" fails because "codex" must be a whole word.
test.each([
  [{ providerId: " OpenAI-Codex " }, "openai-codex"],
  [{ providerName: "My Codex", baseUrl: " " }, "openai-codex"],
  [{ providerName: "My Codex relay", baseUrl: "relay.example/v1" }, undefined],
  [{ providerName: "Codexa" }, undefined],
])("the subscription is known by name: %o", (provider, expected) => {
  expect(resolveRuntimeBuiltinProviderId(provider)).toBe(expected);
});

// "/responses/" loses its slash and its endpoint, which leaves an empty path, and so "/v1" is
// added. An existing path such as "/api/v3" is kept. A text that is no URL even with a scheme in
// front comes back trimmed but otherwise unchanged.
test.each([
  ["https://api.openai.com", "https://api.openai.com/v1"],
  ["https://api.openai.com/", "https://api.openai.com/v1"],
  ["https://x.example/v1//", "https://x.example/v1"],
  ["https://x.example/v1/chat/completions", "https://x.example/v1"],
  ["https://x.example/responses/", "https://x.example/v1"],
  [" https://x.example/api/v3/models ", "https://x.example/api/v3"],
  ["https://open.bigmodel.cn/api/paas/v4", "https://open.bigmodel.cn/api/paas/v4"],
  ["https://x.example/v1/messages?beta=true", "https://x.example/v1"],
  ["https：//x.example", "https://x.example/v1"],
  ["x.example/v1", "https://x.example/v1"],
  ["localhost:11434", "http://localhost:11434/v1"],
  ["192.168.1.5:1234/v1", "http://192.168.1.5:1234/v1"],
  ["no address", "no address"],
  ["", ""],
])("the API of %s lies below %s", (baseUrl, root) => {
  expect(resolveOpenAIBaseUrl(baseUrl)).toBe(root);
});

// The cut to 48 characters happens before "tavo-" is added, so an id has at most 53.
test.each([
  ["My Provider!", "tavo-My-Provider-"],
  ["", "tavo-custom"],
  ["a".repeat(60), `tavo-${"a".repeat(48)}`],
])("an endpoint named %s is registered as %s", (name, id) => {
  expect(sanitizeRuntimeProviderId(name)).toBe(id);
});

// "mistral-large" is a family name: "mistral-large-2512" is shorter than "mistral-large-latest"
// and wins. "grok-4" has only 6 characters, too few for a family search.
test.each([
  ["openai", "openai/gpt-4o", "gpt-4o"],
  ["openai", "GPT 4O", "gpt-4o"],
  ["minimax", "minimax-m2.5", "MiniMax-M2.5"],
  ["groq", "gpt-oss-20b", "openai/gpt-oss-20b"],
  ["mistral", "mistral-large", "mistral-large-2512"],
  ["xai", "grok-4", undefined],
  ["nobody", "gpt-4o", undefined],
  ["openai", "", undefined],
])("%s knows %s as %s", (provider, requested, found) => {
  expect(getRuntimeModelMetadata(provider, requested)?.id).toBe(found);
});

test("a model that several serve is its vendor's", () => {
  // DeepSeek's own entry wins, whatever prefix the id has.
  expect(findRuntimeModel("someone/deepseek-v4-pro")?.provider).toBe("deepseek");
  // OpenRouter has this model too, but stands later in the catalogue.
  expect(findRuntimeModel("deepseek-v3.2")?.provider).toBe("siliconflow-cn");
  // This lookup compares whole last parts and knows no families.
  expect(findRuntimeModel("deepseek")).toBeUndefined();
});
