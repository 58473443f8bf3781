/*
 * Feeds stored settings of different ages to `migrateSettings` and checks the form they end in.
 * Settings of version 0 pass every step, so the first group sees the combined result. The last
 * test starts at version 8 and at the current version, and shows by its leftovers which steps did
 * not run. The helper `migrate` works on a copy and condenses the providers to the pairs of id and
 * key that are in use.
 */
import { describe, expect, test } from "vitest";
import type { ProviderConfig } from "../../shared/providers.ts";
import { migrateSettings, SETTINGS_VERSION } from "./migrations.ts";
import { PROVIDER_CONFIGS } from "./providers/providerCatalog.ts";

/**
 * The migration changes its argument in place. The copy keeps the fixtures as written, which the
 * last test needs: it uses `providers` again after a first migration.
 */
function migrate(settings: object, version = 0) {
  const result: Record<string, unknown> = migrateSettings(structuredClone(settings), version);
  const providers = (result.providers ?? []) as ProviderConfig[];
  return {
    ...result,
    providers,
    enabled: providers.filter(({ enabled }) => enabled).map(({ id, apiKey }) => [id, apiKey]),
  };
}

/**
 * The id is part of the other texts, so a result such as `key-b` shows which endpoint it came
 * from.
 */
const service = (id: string) => ({
  id,
  name: `Service ${id}`,
  baseUrl: `https://${id}.example/v1 `,
  apiKey: `key-${id}`,
  model: `model-${id}`,
});

describe("settings of the first version", () => {
  // The key "d " is expected as "d" because the trimming step runs after the one that builds the
  // records. In the case of the local server no record is made, yet the active model still names
  // `migrated_local`.
  test.each([
    {
      name: "every provider with a key stays in use",
      settings: { provider: "deepseek", model: "deepseek-chat", apiKeys: { deepseek: "d ", moonshot: "m" } },
      enabled: [
        ["deepseek", "d"],
        ["moonshot", "m"],
      ],
      activeModel: { providerId: "deepseek", modelId: "deepseek-chat" },
    },
    {
      name: "a typed-in model of a known provider",
      settings: {
        provider: "openai",
        model: "__custom__",
        customModel: "gpt-x",
        baseUrl: "https://relay.example",
      },
      enabled: [["openai", ""]],
      activeModel: { providerId: "openai", modelId: "gpt-x" },
    },
    {
      name: "of two own endpoints the second one is in use",
      settings: {
        provider: "custom",
        customServices: [service("a"), service("b")],
        activeCustomServiceId: "b",
      },
      enabled: [["b", "key-b"]],
      activeModel: { providerId: "b", modelId: "model-b" },
    },
    {
      name: "an own address without a list of endpoints",
      settings: {
        provider: "custom",
        baseUrl: "https://own.example",
        apiKeys: { custom: "c" },
        customModel: "m",
      },
      enabled: [["migrated_custom", "c"]],
      activeModel: { providerId: "migrated_custom", modelId: "m" },
    },
    {
      name: "a local server without an address leaves a choice that cannot run",
      settings: { provider: "local", model: "llama" },
      enabled: [],
      activeModel: { providerId: "migrated_local", modelId: "llama" },
    },
    {
      name: "nothing but nonsense",
      settings: { provider: 7, apiKeys: "x", customServices: [null, 3], webSearchApiKey: "w" },
      enabled: [],
      activeModel: { providerId: "", modelId: "" },
    },
  ])("$name", ({ settings, enabled, activeModel }) => {
    const migrated = migrate(settings);
    // `toMatchObject` compares arrays at full length, so a provider that is enabled by mistake
    // fails here too.
    expect(migrated).toMatchObject({ enabled, activeModel, recentModels: [], sandboxEnabled: true });
    expect(Object.keys(migrated)).not.toContain("apiKeys");
    expect(Object.keys(migrated)).not.toContain("webSearchApiKey");
    // Needs the last two steps: one gives the models a profile, the other marks the providers in
    // use.
    for (const { enabled, userAdded, models } of migrated.providers) {
      if (enabled) expect(userAdded).toBe(true);
      for (const model of models) expect(model.capabilityProfile.source).toBeTypeOf("string");
    }
  });

  test("Zhipu's old address gets its version", () => {
    const { baseUrl } = PROVIDER_CONFIGS.zhipu;
    // Cuts the version out of the catalogue's address and expects the full address back.
    const migrated = migrate({ provider: "zhipu", baseUrl: baseUrl.replace("/v4", "") });
    expect(migrated.providers.find(({ id }) => id === "zhipu")).toMatchObject({ baseUrl, enabled: true });
  });
});

test("later versions pass only the steps they lack", () => {
  const profile = { source: "manual" };
  const providers = [
    { id: "volcengine", capabilities: { webSearch: true }, models: "none", apiKey: " k " },
    {
      id: "b",
      capabilities: { webSearch: true, imageGen: true },
      models: [{ id: "gpt-4o", capabilities: [] }],
    },
    { id: "c", models: [{ id: "x", capabilities: ["vision"], capabilityProfile: profile }] },
  ];
  // From version 8 the steps 9 to 12 run. "mine" survives because step 7, which replaces the list,
  // is skipped.
  const fromEight = migrate({ disabledSkills: ["mine"], providers, provider: "openai" }, 8);
  expect(fromEight).toMatchObject({ disabledSkills: ["mine"] });
  expect(fromEight.providers).toMatchObject([
    { id: "volcengine", apiKey: "k", models: "none", userAdded: true },
    {
      capabilities: { webSearch: true, imageGen: true },
      models: [{ capabilities: expect.arrayContaining(["vision"]) }],
    },
    { models: [{ capabilities: ["vision"], capabilityProfile: profile }] },
  ]);
  // The web search flag was the sole capability here, so the emptied record goes as well. Provider
  // "b" keeps its flag.
  expect(fromEight.providers[0]).not.toHaveProperty("capabilities");
  // Provider "c" has no key, is not enabled and is not of the source "custom".
  expect(fromEight.providers[2]).not.toHaveProperty("userAdded");

  expect(migrateSettings({ providers: "broken" }, 8)).toEqual({ providers: "broken" });
  expect(migrateSettings({ providers }, SETTINGS_VERSION)).toEqual({ providers });
});
