/*
 * Checks how a configured provider turns into a callable model, and how the registry finds, renews
 * and drops credentials. The table merges each row's overrides into one base configuration and
 * compares the runtime that comes out. The sign-in tests give the registry a mocked `refresh` and
 * an in-memory store that the test can also change, which lets them play a second process. The
 * last test defines providers at run time and looks at the models and keys that result.
 */
import { expect, test, vi } from "vitest";
import { Failure } from "../../shared/failures/Failure.ts";
import { ModelRegistry } from "./ModelRegistry.ts";
import { createTavoProviderRuntime, type ProviderRuntimeOptions } from "./providerRuntime.ts";
import type { CredentialStore, OAuthCredential, ProviderCredential } from "./types.ts";

/**
 * Works on the given object itself, without copying it, so changes show up there. Without an
 * argument each call starts with a new, empty one.
 */
function storeOf(credentials: Record<string, ProviderCredential> = {}): CredentialStore {
  return {
    read: async (id) => credentials[id],
    list: async () => [],
    async modify(id, change) {
      // If `change` gives nothing, the entry stays as it was. The caller gets what is stored
      // afterwards in both cases.
      const changed = await change(credentials[id]);
      if (changed) credentials[id] = changed;
      return credentials[id];
    },
    async delete(id) {
      delete credentials[id];
    },
  };
}

/**
 * The small limits show where a model came from: 16,384 output tokens in the first row can only be
 * the catalogue's, while 90 is this configuration's. The address ends in a slash to show that the
 * relay's runtime drops it.
 */
const options: ProviderRuntimeOptions = {
  baseUrl: "https://relay.example/v1/",
  apiFormat: "openai-compatible",
  model: "gpt-4o",
  reasoning: true,
  supportsVision: true,
  contextWindow: 9000,
  maxTokens: 90,
};

test.each<[string, Partial<ProviderRuntimeOptions>, object]>([
  [
    "a known model of a known vendor as the catalogue has it",
    { baseUrl: "https://api.openai.com" },
    {
      api: "openai-responses",
      builtinProviderId: "openai",
      model: { provider: "openai", maxTokens: 16_384 },
    },
  ],
  [
    "an unknown one as a custom endpoint",
    { baseUrl: "https://api.openai.com", model: "gpt-9", providerId: "My Provider" },
    {
      api: "openai-completions",
      model: {
        provider: "tavo-My-Provider",
        baseUrl: "https://api.openai.com/v1",
        compat: {
          supportsLongCacheRetention: true,
          supportsTemperature: false,
          maxTokensField: "max_completion_tokens",
        },
      },
    },
  ],
  [
    "a vendor's newest model like its others",
    { baseUrl: "https://generativelanguage.googleapis.com/v1beta/openai", model: "gemini-9" },
    {
      model: { provider: "tavo-custom", compat: { signsToolCalls: "google", maxTokensField: "max_tokens" } },
    },
  ],
  [
    "an unlisted model of the subscription like a listed one",
    { providerId: "openai-codex", baseUrl: "", model: "gpt-9" },
    {
      api: "openai-codex-responses",
      builtinProviderId: "openai-codex",
      model: { id: "gpt-9", name: "gpt-9", contextWindow: 9000, baseUrl: "https://chatgpt.com/backend-api" },
    },
  ],
  [
    "Claude's vendor in the format that it caches",
    { baseUrl: "api.anthropic.com/v1", model: "claude-9" },
    { api: "anthropic-messages", model: { baseUrl: "https://api.anthropic.com", maxTokens: 90 } },
  ],
  [
    "Claude's vendor in another format that the user has chosen",
    { baseUrl: "https://api.anthropic.com", apiFormat: "openai-responses" },
    { api: "openai-responses", model: { baseUrl: "https://api.anthropic.com/v1" } },
  ],
  [
    "a relay by its own address, without the temperature that the model refuses",
    { model: "openai/gpt-5-2025-08-07", apiFormat: "openai-responses" },
    {
      api: "openai-responses",
      model: {
        provider: "tavo-custom",
        baseUrl: "https://relay.example/v1",
        input: ["text", "image"],
        compat: {
          supportsDeveloperRole: false,
          supportsStrictMode: false,
          supportsLongCacheRetention: false,
          supportsTemperature: false,
        },
      },
    },
  ],
])("calls %s", (_, given, expected) => {
  const builtin = ModelRegistry.builtin(storeOf());
  // The row's members come last and so replace the base ones. `toMatchObject` ignores members that
  // the row does not mention.
  expect(createTavoProviderRuntime(builtin, { ...options, ...given })).toMatchObject(expected);
});

test("renews a sign-in once, however many calls need it", async () => {
  // An expiry of 0 lies in 1970, so the token has expired before the first call.
  const stale: OAuthCredential = { type: "oauth", accessToken: "old", refreshToken: "r", expiresAt: 0 };
  // The new expiry is an hour ahead. The second call must therefore find the stored "new" token
  // still valid and not refresh again.
  const refresh = vi.fn(async () => ({ ...stale, accessToken: "new", expiresAt: Date.now() + 3_600_000 }));
  const credentials = storeOf({ "openai-codex": stale });
  const registry = ModelRegistry.builtin(credentials, { "openai-codex": { refresh, signIn: refresh } });
  expect(await registry.apiKey("openai-codex")).toBe("new");
  expect(await registry.apiKey("openai-codex")).toBe("new");
  expect(refresh).toHaveBeenCalledTimes(1);
});

test("a renewal that is refused ends the sign-in, but not one that another process has just renewed", async () => {
  const stale: OAuthCredential = { type: "oauth", accessToken: "old", refreshToken: "r", expiresAt: 0 };
  const credentials = storeOf({ "openai-codex": stale });
  const refused = new Failure("models.signInNeeded");
  const refresh = vi.fn(async (): Promise<OAuthCredential> => {
    throw refused;
  });
  const registry = ModelRegistry.builtin(credentials, { "openai-codex": { refresh, signIn: refresh } });
  // This replaces the refusing mock for one call. The other process stores its token while the
  // renewal is running, and only then is this renewal refused, so the registry must look at the
  // store again before it gives up.
  refresh.mockImplementationOnce(async () => {
    const renewed = { ...stale, accessToken: "theirs", expiresAt: Date.now() + 3_600_000 };
    await credentials.modify("openai-codex", async () => renewed);
    throw refused;
  });
  expect(await registry.apiKey("openai-codex")).toBe("theirs");

  // Puts the expired credential back. The one-time mock is used up, so now nobody else renews it
  // and the refusal has to count.
  await credentials.modify("openai-codex", async () => stale);
  // `toBe` compares identity: the caller must get the same failure that `refresh` threw, not a
  // wrapped one.
  await expect(registry.apiKey("openai-codex")).rejects.toBe(refused);
  expect(await registry.isSignedIn("openai-codex")).toBe(false);
});

test("takes what models.json defines, and its keys for built-in providers", async () => {
  const registry = ModelRegistry.builtin(storeOf({ deepseek: { type: "api_key", key: "stored" } }));
  const model = {
    id: "m",
    name: "m",
    api: "openai-completions",
    reasoning: false,
    input: ["text"],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  } as const;
  const definition = { name: "Mine", baseUrl: "https://relay.example/v1", api: model.api, apiKey: "own" };
  // `as const` makes `input` readonly, so the definition gets a fresh array.
  registry.define("tavo-mine", { ...definition, models: [{ ...model, input: ["text"] }] });
  // With no models listed, the built-in ones must remain with their own address, although the
  // definition names the relay. Only its key takes effect, ahead of the stored one.
  registry.define("deepseek", { ...definition, models: [] });
  expect(registry.model("tavo-mine", "m")).toMatchObject({
    contextWindow: 128_000,
    maxTokens: 8192,
    compat: { supportsLongCacheRetention: false },
  });
  expect(registry.model("deepseek", "deepseek-chat")?.baseUrl).toBe("https://api.deepseek.com/v1");
  expect(await registry.apiKey("deepseek")).toBe("own");
});
