/*
 * Adds and changes entries in the `providers` array of one JSON document. `add` and `change` split
 * `apiKey` from the other members first: the key goes to the secret store through `#keepKey`, and
 * the rest into the document through `#update`.
 */
import { providerSecretName } from "../../shared/providers.ts";
import type { JsonDocumentStore } from "../storage/JsonDocumentStore.ts";
import type { Secrets } from "./Secrets.ts";

type Provider = Record<string, unknown> & { id: string };

/** The provider records in the host's own settings document. Their keys lie in the secret store. */
export class StoredProviders {
  readonly #documents: JsonDocumentStore;
  readonly #path: string;
  readonly #secrets: Secrets;

  constructor(documents: JsonDocumentStore, path: string, secrets: Secrets) {
    this.#documents = documents;
    this.#path = path;
    this.#secrets = secrets;
  }

  async add({ apiKey, ...members }: Record<string, unknown>): Promise<Provider> {
    // An empty id is replaced as well as a missing one. The conversion matters because `change`
    // compares with `===`: an id given as 7 is stored as "7".
    const provider: Provider = { ...members, id: String(members.id || `prov-${Date.now()}`) };
    // The key goes first, so a failure of the secret store leaves no record without its key.
    await this.#keepKey(provider.id, apiKey);
    await this.#update((providers) => providers.push(provider));
    return provider;
  }

  /** Changes the given members of a provider. False when there is no such provider. */
  async change(id: string, { apiKey, ...members }: Record<string, unknown>): Promise<boolean> {
    const isKnown = await this.#update((providers) => {
      const provider = providers.find((known) => known.id === id);
      if (provider) Object.assign(provider, members);
      return provider !== undefined;
    });
    // Waits for the lookup, so that an unknown id leaves no key behind.
    if (isKnown) await this.#keepKey(id, apiKey);
    return isKnown;
  }

  async #keepKey(id: string, apiKey: unknown): Promise<void> {
    // An empty or missing key leaves the stored one as it is, so a change of the name alone does
    // not erase it.
    if (typeof apiKey === "string" && apiKey) await this.#secrets.set(providerSecretName(id), apiKey);
  }

  #update<Result>(change: (providers: Provider[]) => Result): Promise<Result> {
    return this.#documents.update(this.#path, {} as { providers?: unknown }, (document) => {
      // Anything but an array counts as an empty list. It is put back into the document so that a
      // `push` in the callback reaches it.
      const providers = Array.isArray(document.providers) ? document.providers : [];
      document.providers = providers;
      return change(providers);
    });
  }
}
