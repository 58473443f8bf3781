/*
 * Asks the vendor which models the signed-in account may use, and turns the answer into the
 * catalogue that the page gets. The registry supplies both the base address and the token, so a
 * sign-in has to come first. The raw entries then pass through `isOffered`, which drops some, and
 * `describe`, which reshapes the others.
 */
import type { ModelRegistry } from "../../runtime/models/ModelRegistry.ts";
import { chatGptAccountId } from "../../runtime/models/streaming/chatGptAccount.ts";
import type { ProviderModelCatalog } from "../../shared/api/models.ts";
import { Failure } from "../../shared/failures/Failure.ts";
import { positiveNumber } from "../../shared/looseValues.ts";
import { LONG_CONTEXT, type ModelCapabilityTag } from "../../shared/providers.ts";
import { log } from "../log.ts";

/**
 * The same id under which `createModels` registers the ChatGPT sign-in; the token is looked up by
 * it.
 */
const PROVIDER_ID = "openai-codex";
const TIMEOUT_MS = 10_000;

/**
 * All members are optional because the answer is cast to this type without a check.
 */
interface SubscriptionModel {
  slug?: string;
  display_name?: string;
  visibility?: string;
  supported_in_api?: boolean;
  max_context_window?: number;
  context_window?: number;
  input_modalities?: string[];
  supported_reasoning_levels?: unknown[];
}

/** The models that the signed-in ChatGPT account may use now. */
export class SubscriptionModelCatalog {
  readonly #models: ModelRegistry;
  readonly #fetch: typeof fetch;
  readonly #version: string;

  constructor(models: ModelRegistry, fetch: typeof globalThis.fetch, version: string) {
    this.#models = models;
    this.#fetch = fetch;
    this.#version = version;
  }

  async fetchProviderModelCatalog(providerId: string): Promise<ProviderModelCatalog> {
    const provider = this.#models.provider(PROVIDER_ID);
    // Other providers fail here, before a token is read or a request sent.
    if (providerId !== PROVIDER_ID || !provider) throw new Failure("models.noCatalogue");
    const token = await this.#models.apiKey(providerId);
    if (!token) throw new Failure("models.signInNeeded");
    const query = new URLSearchParams({ client_version: this.#version });
    const answer = await this.#fetch(`${provider.baseUrl}/codex/models?${query}`, {
      headers: {
        Authorization: `Bearer ${token}`,
        "chatgpt-account-id": chatGptAccountId(token),
        originator: "tavoagent",
        "User-Agent": `TavoAgent/${this.#version}`,
        Accept: "application/json",
      },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
    if (!answer.ok) {
      // The token is masked before the text is cut. In the other order, a token lying across the
      // 240th character would be cut in two, and its first part would no longer match.
      const detail = (await answer.text()).replaceAll(token, "***").slice(0, 240);
      log("models", `The subscription's models could not be listed (${answer.status}):`, detail);
      // Both statuses lead the user to sign in again. Others, such as 429, are reported with their
      // number.
      const isRefused = answer.status === 401 || answer.status === 403;
      throw isRefused
        ? new Failure("models.signInNeeded")
        : new Failure("models.catalogueFailed", { status: answer.status });
    }
    // An answer without `models` gives an empty catalogue, not an error.
    const { models = [] } = (await answer.json()) as { models?: SubscriptionModel[] };
    return { providerId, models: models.filter(isOffered).map(describe) };
  }
}

function isOffered({ slug, visibility, supported_in_api }: SubscriptionModel): boolean {
  // A missing flag does not exclude a model: it takes an explicit `false` or "hide". A missing or
  // empty `slug` does, since it becomes the id.
  return Boolean(slug) && visibility !== "hide" && supported_in_api !== false;
}

function describe(model: SubscriptionModel): ProviderModelCatalog["models"][number] {
  const id = model.slug ?? "";
  // The larger limit has precedence. A model with just `context_window: 1000` gets 1000, and one
  // with neither gets no window.
  const contextWindow = positiveNumber(model.max_context_window) ?? positiveNumber(model.context_window);
  // Pairs of a tag and whether it applies, in the order of the result. Tool use is taken as given;
  // an unknown window counts as 0 for the long context.
  const tags: [ModelCapabilityTag, boolean | undefined][] = [
    ["vision", model.input_modalities?.includes("image")],
    ["tool_use", true],
    ["thinking", Boolean(model.supported_reasoning_levels?.length)],
    ["long_context", (contextWindow ?? 0) >= LONG_CONTEXT],
  ];
  return {
    id,
    label: model.display_name || id,
    contextWindow,
    inputModalities: model.input_modalities,
    capabilities: tags.filter(([, applies]) => applies).map(([tag]) => tag),
  };
}
