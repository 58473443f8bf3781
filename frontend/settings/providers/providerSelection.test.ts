/*
 * Checks which provider and model a run would use, with small provider records built in memory
 * instead of the settings store. The cases cover four questions: whether the active model can run
 * now, when a conversation's own choice gives way to the default, what replaces an active choice
 * that is gone, and which providers count as a ChatGPT subscription. Choosing a model looks only
 * at the enabled switch and the model list, while being usable also takes keys and the hosted
 * balance into account.
 */
import { expect, test } from "vitest";
import type {
  ActiveModelSelection,
  EnterpriseUsageSummary,
  ProviderConfig,
} from "../../../shared/providers.ts";
import { modelFromId } from "./providerCatalog.ts";
import {
  getConversationActiveModelAndProvider,
  hasUsableActiveModel,
  isCodexSubscriptionProvider,
  reconcileActiveProvider,
} from "./providerSelection.ts";

/**
 * `fields` is spread last, so a case overrides just what it is about. The defaults have an address
 * but no key, so the provider can be selected, yet is not usable for a run.
 */
function provider(id: string, fields: Partial<ProviderConfig> = {}): ProviderConfig {
  return {
    id,
    source: "builtin",
    name: id,
    enabled: true,
    apiFormat: "openai-compatible",
    baseUrl: "https://api.example",
    apiKey: "",
    models: [modelFromId("m"), modelFromId("n")],
    status: "unchecked",
    sortOrder: 0,
    ...fields,
  };
}

const select = (providerId: string, modelId = "m"): ActiveModelSelection => ({ providerId, modelId });
/**
 * An `expiresAt` of 0 means that the balance does not expire. `usage({})` therefore fails for its
 * zero balance alone. The value is in seconds: 1000 becomes 1,000,000 ms, long before now.
 */
const usage = (fields: Partial<EnterpriseUsageSummary>) => ({
  enterpriseUsage: {
    name: "",
    totalAvailable: 0,
    totalGranted: 0,
    totalUsed: 0,
    expiresAt: 0,
    unlimitedQuota: false,
    ...fields,
  },
});

test.each<[string, ProviderConfig, boolean]>([
  ["a key", provider("a", { apiKey: "k" }), true],
  ["a blank key", provider("a", { apiKey: " " }), false],
  ["disabled", provider("a", { apiKey: "k", enabled: false }), false],
  ["without the model", provider("a", { apiKey: "k", models: [] }), false],
  ["an own endpoint without a key", provider("a", { source: "custom" }), true],
  ["a local server", provider("ollama"), true],
  ["the subscription", provider("openai-codex"), true],
  ["a hosted balance", provider("enterprise", { apiKey: "k", ...usage({ totalAvailable: 1 }) }), true],
  ["a hosted balance used up", provider("enterprise", { apiKey: "k", ...usage({}) }), false],
  [
    "hosted without a limit",
    provider("enterprise", { apiKey: "k", ...usage({ unlimitedQuota: true }) }),
    true,
  ],
  [
    "a hosted balance out of date",
    provider("enterprise", { apiKey: "k", ...usage({ totalAvailable: 1, expiresAt: 1000 }) }),
    false,
  ],
])("usable for a run: %s", (_, one, usable) => {
  expect(hasUsableActiveModel({ providers: [one], activeModel: select(one.id) })).toBe(usable);
});

test("a conversation's own choice counts while it can run", () => {
  const choose = (own: ProviderConfig) =>
    getConversationActiveModelAndProvider(
      { providers: [provider("a"), own], activeModel: select("a") },
      select("b", "n"),
    );
  // `b` has no key and is chosen all the same, since keys are not looked at here.
  expect(choose(provider("b"))).toMatchObject({ provider: { id: "b" }, modelId: "n" });
  expect(choose(provider("b", { enabled: false }))).toMatchObject({ provider: { id: "a" }, modelId: "m" });
  expect(choose(provider("b", { models: [] }))).toMatchObject({ provider: { id: "a" }, modelId: "m" });
});

// In the last case `gone` exists and has the model, so it stays selected although only `a` has a
// key.
test.each<[string, ProviderConfig[], ActiveModelSelection]>([
  ["one with a key is preferred", [provider("a"), provider("b", { apiKey: "k" })], select("b")],
  ["without keys the first", [provider("a", { models: [] }), provider("b"), provider("c")], select("b")],
  [
    "one that can run the agent, if there is any",
    [
      provider("a", {
        models: ["wan2.7-image", "moonshot-v1-8k", "moonshot-v1-128k"].map((id) => modelFromId(id)),
      }),
    ],
    select("a", "moonshot-v1-128k"),
  ],
  [
    "never one that only makes pictures",
    [provider("a", { models: [modelFromId("gpt-image-2")] })],
    select("", ""),
  ],
  ["none is left", [provider("a", { enabled: false })], select("", "")],
  ["what can run stays", [provider("a", { apiKey: "k" }), provider("gone")], select("gone")],
])("an active choice that is gone: %s", (_, providers, expected) => {
  const state = { providers, activeModel: select("gone") };
  // Returns nothing: the new choice is written into `state` itself.
  reconcileActiveProvider(state);
  expect(state.activeModel).toEqual(expected);
});

// With an address, only its host counts: it is compared in lower case and must match exactly, and
// text without a scheme does not parse. Without one, `codex` must be a whole word in the name and
// the format `openai-responses`.
test.each<[Partial<ProviderConfig>, boolean]>([
  [{ name: "My Codex", apiFormat: "openai-responses", baseUrl: "" }, true],
  [{ name: "My Codex", baseUrl: "" }, false],
  [{ name: "Codexium", apiFormat: "openai-responses", baseUrl: "" }, false],
  [{ name: "My Codex relay", apiFormat: "openai-responses" }, false],
  [{ baseUrl: "https://CHATGPT.com/backend-api" }, true],
  [{ baseUrl: "https://api.chatgpt.com" }, false],
  [{ baseUrl: "chatgpt.com" }, false],
])("a ChatGPT subscription: %o", (fields, expected) => {
  expect(isCodexSubscriptionProvider(provider("a", fields))).toBe(expected);
});
