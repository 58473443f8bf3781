/*
 * Checks model profiles, the lookup in OpenRouter's list and the rules for image generation
 * through their public functions. Nothing is mocked: rows with real model ids, such as "gpt-4o" or
 * "glm-5.2", lean on the built-in catalogue and change with its data. Invented ids, such as "new"
 * or "nobody-knows", reach the later sources because the catalogue lacks them. OpenRouter's list
 * is the one state that the tests share, so a test that needs it provides it first and a hook
 * empties it afterwards.
 */
import { afterEach, describe, expect, test } from "vitest";
import type { ModelCapabilityProfile } from "../../../shared/providers.ts";
import { type CapabilityOptions, deriveUiCaps, resolveModelCapabilityProfile } from "./capabilityProfile.ts";
import {
  isChatGPTSubscriptionEndpoint,
  isEnterpriseImageGenerationModel,
  isOfficialOpenAIProvider,
  supportsOpenAIHostedImageGeneration,
  supportsOpenAIHostedImageGenerationModelId,
} from "./imageGeneration.ts";
import { imageGenerationCapabilityRegistry as images } from "./imageGenerationModels.ts";
import {
  getOpenRouterModelMetadata,
  normalizeCatalog,
  provideOpenRouterModels,
} from "./openRouterCatalog.ts";

/**
 * The id says nothing on purpose: rows that use this provider pass only if the address alone
 * identifies it.
 */
const openai = { id: "x", baseUrl: "https://api.openai.com" };

// The list outlives a single test. Left in place, its records could answer for ids that later
// tests expect nobody to know.
afterEach(() => provideOpenRouterModels({}));

test("a model that nothing knows gets the cautious profile", () => {
  // toEqual treats a member that is undefined like one that is missing, so the two limits only
  // show here that they are unknown.
  const unknown = {
    contextWindow: undefined,
    maxOutputTokens: undefined,
    visionInput: false,
    toolUse: true,
    webSearch: { supported: true, via: "tavo_function" },
    imageGeneration: { supported: false },
    reasoning: false,
    toolResultImages: "none",
    source: "fallback",
    confidence: "low",
  };
  expect(resolveModelCapabilityProfile("nobody-knows")).toEqual(unknown);
  // Web search follows this option alone, whatever is known of the model.
  expect(resolveModelCapabilityProfile("nobody-knows", { tavoWebSearchAvailable: false })).toEqual({
    ...unknown,
    webSearch: { supported: false },
  });
});

/**
 * The window goes into the record, beside the profile and not inside it, so a row can give the two
 * different values and show which one wins.
 */
const stored = (profile: Partial<ModelCapabilityProfile>, contextWindow?: number): CapabilityOptions => ({
  model: { capabilityProfile: profile, contextWindow },
});

// Each row holds the end of the test's title, the model id, the options and the members to check.
// In the hand-set row the profile says 1 and the record 2, and 2 wins. In the row with "128000",
// the 0 is skipped because it is not positive, the text is read as a number, and vision comes out
// true because only the names in a capabilities record count, not their values. In
// "vllm-omnicoder" both "vl" and "omni" run on into further letters, so neither counts.
test.each<[string, string, CapabilityOptions, object]>([
  [
    "the catalogue by any spelling",
    "OpenAI/GPT_4o",
    {},
    { contextWindow: 128_000, visionInput: true, source: "runtime" },
  ],
  ["the vendor before who resells it", "glm-5.2", {}, { contextWindow: 1_000_000, reasoning: "qwen" }],
  ["the way of the Responses API", "gpt-5.4", {}, { reasoning: "openai-reasoning" }],
  ["the way of Anthropic's API", "anthropic/claude-sonnet-4-5", {}, { reasoning: "anthropic" }],
  ["reasoning that nothing controls", "grok-4.3", {}, { reasoning: "uncontrollable" }],
  ["a provider's own catalogue and no other", "glm-5.2", { provider: openai }, { source: "fallback" }],
  [
    "a hand-set profile before all, but for the window of the record",
    "gpt-4o",
    stored({ source: "manual", visionInput: false, contextWindow: 1 }, 2),
    { visionInput: false, contextWindow: 2, imageGeneration: { supported: false }, source: "manual" },
  ],
  [
    "a stored profile only where the catalogue is silent",
    "gpt-4o",
    stored({ source: "runtime", toolResultImages: "none", toolUse: false, visionInput: false }),
    { toolResultImages: "none", toolUse: false, visionInput: true },
  ],
  [
    "no guess of an earlier time",
    "new",
    stored({ source: "fallback", visionInput: true }),
    { visionInput: false },
  ],
  [
    "a stored word of the provider",
    "new",
    stored({ source: "provider", visionInput: true }),
    { visionInput: true },
  ],
  [
    "the provider's list, however it writes it",
    "new",
    { metadata: { context_window: 0, contextWindow: "128000", capabilities: { vision: false } } },
    { contextWindow: 128_000, visionInput: true, source: "provider", confidence: "high" },
  ],
  [
    "a list that says nothing",
    "new",
    { metadata: { id: "new" } },
    { source: "provider", confidence: "high" },
  ],
  [
    "the hosted image tool for a dated model",
    "gpt-4o-2024-08-06",
    { provider: openai },
    { imageGeneration: { supported: true, via: "openai_hosted" } },
  ],
  [
    "a provider that says it makes images",
    "new",
    { provider: { capabilities: { imageGen: true } } },
    { imageGeneration: { supported: true, via: "provider_builtin" } },
  ],
  ["a model's own name, where no list knows it", "Qwen9-VL-Plus", {}, { visionInput: true }],
  ["the same of a local one", "qwen2.5vl:7b", {}, { visionInput: true }],
  ["no such name for another word", "vllm-omnicoder", {}, { visionInput: false }],
  [
    "the list's word before that of a name",
    "new-vision",
    { metadata: { input_modalities: ["text"] } },
    { visionInput: false },
  ],
])("a profile takes %s", (_, modelId, options, expected) => {
  // toMatchObject checks only the members that a row lists; the rest of the profile may change
  // unnoticed here.
  expect(resolveModelCapabilityProfile(modelId, options)).toMatchObject(expected);
});

test("OpenRouter's list fills what the catalogue lacks", () => {
  // The null and the blank id stand first to show that unusable entries do not keep the good
  // record from being found.
  provideOpenRouterModels(
    normalizeCatalog([
      null,
      { id: " " },
      {
        id: "Vendor/New-Model",
        context_length: 5,
        top_provider: { context_length: "600000" },
        architecture: { input_modalities: ["text", "image"], output_modalities: ["Image"] },
        supported_parameters: ["temperature"],
        reasoning: {},
      },
    ]),
  );
  // The request has a space where the record has a hyphen, and no vendor. The window is the 600000
  // of top_provider, given as text, and not the 5 beside it. Tool use is false because the listed
  // parameters name no tools, and an empty reasoning object still counts as reasoning.
  expect(resolveModelCapabilityProfile("new model")).toMatchObject({
    contextWindow: 600_000,
    visionInput: true,
    toolUse: false,
    reasoning: "uncontrollable",
    toolResultImages: "workaround",
    imageGeneration: { supported: true, via: "provider_builtin" },
    source: "openrouter",
  });
  // The order is part of the check. "tool_use" is missing because the record denied it, while
  // reasoning that cannot be controlled still earns "thinking".
  expect(deriveUiCaps(resolveModelCapabilityProfile("new-model"))).toEqual([
    "vision",
    "image_gen",
    "thinking",
    "long_context",
  ]);
});

// The closest name wins. "llama-9-chat" is found through the display name, and "qwen9-max" through
// the slug once its date is cut off. "phi-9" has only 5 characters, too few to match longer ids.
// For "mist-large", the ending "-2" adds 2 characters and scores 718, while "-2512" adds 5 and
// scores 715.
test.each([
  ["llama-9-70b", "a/llama-9-70b"],
  ["llama-9-70b:free", "a/llama-9-70b:free"],
  ["A/LLAMA_9 70b", "a/llama-9-70b"],
  ["llama-9-chat", "a/llama-9-chat-hf"],
  ["qwen9-max", "b/qwen9-max-preview"],
  ["phi-9", undefined],
  ["mist-large", "c/mist-large-2"],
])("OpenRouter's list has %s as %s", (requested, found) => {
  // The free variant stands before the plain one and "-2512" before "-2", so a lookup that took
  // the first fitting record would fail.
  const ids = ["a/llama-9-70b:free", "a/llama-9-70b", "a/phi-9-mini", "c/mist-large-2512", "c/mist-large-2"];
  provideOpenRouterModels(
    normalizeCatalog([
      ...ids.map((id) => ({ id })),
      { id: "a/llama-9-chat-hf", name: "Meta: Llama 9 Chat (free)" },
      { id: "b/qwen9-max-preview", canonical_slug: "b/qwen9-max-20260101" },
    ]),
  );
  expect(getOpenRouterModelMetadata(requested)?.id).toBe(found);
});

describe("image generation", () => {
  // Only a full date at the end is cut off, so "-latest" stays and fails. What remains must equal
  // a listed id: "o3" does not admit "o3-mini", and "gpt-4.5" is not listed even without its date.
  test.each([
    ["gpt-5", true],
    [" GPT-4o-mini-2024-07-18", true],
    ["openai/gpt-5", true],
    ["gpt-4o-latest", false],
    ["o3-mini", false],
    ["gpt-4.5-2025-02-27", false],
  ])("the hosted tool takes %s: %s", (modelId, expected) => {
    expect(supportsOpenAIHostedImageGenerationModelId(modelId)).toBe(expected);
    // This address is not OpenAI's, so the API format alone must open the way to the tool.
    const relay = { apiFormat: "openai-responses", baseUrl: "https://relay.example" } as const;
    // Here the id must stand as the vendor writes it.
    expect(supportsOpenAIHostedImageGeneration(relay, modelId)).toBe(expected && !modelId.includes("/"));
  });

  test("an address says more than a name", () => {
    expect(isOfficialOpenAIProvider({ id: "openai" })).toBe(true);
    expect(isOfficialOpenAIProvider({ id: "openai", baseUrl: "https://relay.example" })).toBe(false);
    expect(isChatGPTSubscriptionEndpoint({ id: "openai-codex" })).toBe(true);
    expect(isChatGPTSubscriptionEndpoint({ baseUrl: "https://eu.chatgpt.com/x" })).toBe(true);
    // The host ends in the same letters but is another domain, so comparing endings without the
    // dot would wrongly accept it.
    expect(isChatGPTSubscriptionEndpoint({ baseUrl: "https://notchatgpt.com/x" })).toBe(false);
  });

  // The provider is known by its name alone here. OpenRouter is tested before the vendors' signs.
  // Otherwise the sign must belong to the model's own vendor, which is why Google does not offer
  // "gpt-image-2".
  test.each([
    ["My OpenRouter", "seedream-4", "openrouter"],
    ["火山方舟", "seedream-4", "ark"],
    ["My OpenAI relay", "gpt-image-2", "openai"],
    ["Relay", "gpt-image-2", undefined],
    ["Google", "Google/Gemini-3-Pro-Image", "gemini"],
    ["Google", " NANO-BANANA-PRO ", "gemini"],
    ["Google", "gpt-image-2", undefined],
  ])("%s offers %s through %s", (name, modelId, api) => {
    expect(images.nativeApi({ name }, modelId)).toBe(api);
  });

  test("the hosted service has two models for it", () => {
    expect(isEnterpriseImageGenerationModel({ isEnterprise: true }, " Qwen-Image-3.0 ")).toBe(true);
    // The id is no substitute for the flag.
    expect(isEnterpriseImageGenerationModel({ id: "enterprise" }, "qwen-image-3.0")).toBe(false);
  });
});
