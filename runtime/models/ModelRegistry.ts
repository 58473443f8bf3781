import { Failure } from "../../shared/failures/Failure.ts";
import { catalogue } from "./catalogue/catalogue.ts";
import { endpointCompat } from "./catalogue/endpointCompat.ts";
import { LearnedModels } from "./LearnedModels.ts";
import { streamFailure } from "./streaming/streamFunction.ts";
import { streamModel } from "./streaming/streamModel.ts";
import type {
  CredentialStore,
  Model,
  ModelProvider,
  OAuthCredential,
  OAuthMethod,
  ProviderDefinition,
  SignInCallbacks,
  StreamFunction,
} from "./types.ts";

/** An access token with less time left is renewed first. Otherwise it might expire in the middle of a turn. */
const LEAST_TOKEN_LIFE_MS = 60_000;

/** The limits of models for which nobody has set any. */
export const UNKNOWN_LIMITS = { contextWindow: 128_000, maxTokens: 8192 };

/** The providers that can be called, with the keys and sign-ins that open them. */
export class ModelRegistry {
  readonly #credentials: CredentialStore;
  readonly #providers = new Map<string, ModelProvider>();
  readonly #keys = new Map<string, string>();
  readonly #learned: LearnedModels;

  constructor(credentials: CredentialStore, learned = new LearnedModels()) {
    this.#credentials = credentials;
    this.#learned = learned;
  }

  /** A registry with every provider of the catalogue. `signIns` has the provider ids as keys. */
  static builtin(credentials: CredentialStore, signIns: Record<string, OAuthMethod> = {}): ModelRegistry {
    const registry = new ModelRegistry(credentials);
    for (const { id, name, baseUrl, models } of catalogue) {
      registry.add({
        id,
        name,
        baseUrl,
        models: [...models.values()],
        oauth: signIns[id],
        stream: streamModel,
      });
    }
    return registry;
  }

  /** A copy with the same providers and credentials. Keys and providers added to it do not get into the original. */
  copy(): ModelRegistry {
    const registry = new ModelRegistry(this.#credentials, this.#learned);
    for (const provider of this.#providers.values()) registry.add(provider);
    return registry;
  }

  add(provider: ModelProvider): void {
    this.#providers.set(provider.id, provider);
  }

  /**
   * Adds a provider as `models.json` describes it. For a built-in provider only the key is taken over, because the
   * catalogue knows better how to call it.
   */
  define(id: string, { name, baseUrl, apiKey, models }: ProviderDefinition): void {
    if (apiKey) this.setKey(id, apiKey);
    if (this.#providers.has(id)) return;
    const defined = models.map((model) => ({
      ...model,
      provider: id,
      baseUrl,
      contextWindow: model.contextWindow ?? UNKNOWN_LIMITS.contextWindow,
      maxTokens: model.maxTokens ?? UNKNOWN_LIMITS.maxTokens,
      compat: { ...model.compat, ...endpointCompat(baseUrl, model.id) },
    }));
    this.add({ id, name, baseUrl, models: defined, stream: streamModel });
  }

  provider(id: string): ModelProvider | undefined {
    return this.#providers.get(id);
  }

  model(providerId: string, modelId: string): Model | undefined {
    return this.#providers.get(providerId)?.models.find((model) => model.id === modelId);
  }

  /** Sets a provider's key for this registry alone. It takes precedence over a stored one. */
  setKey(providerId: string, apiKey: string): void {
    this.#keys.set(providerId, apiKey);
  }

  /** The key to send to a provider: an access token where the user signed in. */
  async apiKey(providerId: string): Promise<string | undefined> {
    const provider = this.#providers.get(providerId);
    const given = this.#keys.get(providerId) ?? (await provider?.keySource?.resolve())?.apiKey;
    if (given) return given;
    const credential = await this.#credentials.read(providerId);
    if (credential?.type !== "oauth") return credential?.key;
    return (await this.#refreshed(providerId, credential, provider?.oauth)).accessToken;
  }

  /** Whether there is a stored key or sign-in. */
  async isSignedIn(providerId: string): Promise<boolean> {
    return (await this.#credentials.read(providerId)) !== undefined;
  }

  async signIn(providerId: string, callbacks: SignInCallbacks): Promise<void> {
    const credential = await this.#providers.get(providerId)?.oauth?.signIn(callbacks);
    if (credential) await this.#credentials.modify(providerId, async () => credential);
  }

  signOut(providerId: string): Promise<void> {
    return this.#credentials.delete(providerId);
  }

  /** Streams one call, with the provider's own key where none is given. */
  readonly stream: StreamFunction = (model, context, options) => this.#stream(model, context, options);

  async *#stream(...[model, context, options]: Parameters<StreamFunction>) {
    let apiKey: string | undefined;
    try {
      apiKey = options.apiKey || (await this.apiKey(model.provider));
    } catch (error) {
      yield streamFailure(model, error);
      return;
    }
    const { stream = streamModel } = this.#providers.get(model.provider) ?? {};
    let called: Model | undefined = this.#learned.known(model);
    while (called) {
      const maxTokens = options.maxTokens && Math.min(options.maxTokens, called.maxTokens);
      let better: Model | undefined;
      for await (const event of stream(called, context, { ...options, apiKey, maxTokens })) {
        if (event.type === "error") better = this.#learned.learn(called, event.error, maxTokens);
        if (!better) yield event;
      }
      called = better;
    }
  }

  async #refreshed(
    providerId: string,
    credential: OAuthCredential,
    method: OAuthMethod | undefined,
  ): Promise<OAuthCredential> {
    if (!method || lasts(credential)) return credential;
    try {
      const current = await this.#credentials.modify(providerId, async (stored) => {
        // Another call may have refreshed the stored token meanwhile, and a refresh token works only once.
        return stored?.type === "oauth" && !lasts(stored) ? method.refresh(stored) : undefined;
      });
      return current?.type === "oauth" ? current : credential;
    } catch (error) {
      if (!(error instanceof Failure && error.code === "models.signInNeeded")) throw error;
      // Another process of the program may have refreshed the token first, so that this attempt was refused. The new
      // tokens that it has stored are then valid.
      const stored = await this.#credentials.read(providerId);
      if (stored?.type === "oauth" && lasts(stored)) return stored;
      await this.#credentials.delete(providerId);
      throw error;
    }
  }
}

function lasts({ expiresAt }: OAuthCredential): boolean {
  return expiresAt - Date.now() > LEAST_TOKEN_LIFE_MS;
}
