import { isDeepStrictEqual } from "node:util";
import type { ProviderDefinition } from "../../runtime/models/types.ts";
import { isRecord } from "../../shared/isRecord.ts";
import { HOSTED_PROVIDER_ID, providerSecretName } from "../../shared/providers.ts";
import { log } from "../log.ts";
import type { PrivateJsonFile } from "../storage/PrivateJsonFile.ts";
import type { Secrets } from "./Secrets.ts";

const KEY_PREFIX = "runtime:provider:";

/** `configuredAs` is the id of the provider in the settings from which the entry was made. */
type Entry = ProviderDefinition & { configuredAs?: string };

/**
 * The model providers in `models.json`, by id. All other members of the file stay as they are. The keys of entries that
 * the program writes lie in the secret store, since any command of the agent could read them from the file.
 */
export class ProviderDefinitionFile {
  readonly #file: PrivateJsonFile;
  readonly #secrets: Secrets;

  constructor(file: PrivateJsonFile, secrets: Secrets) {
    this.#file = file;
    this.#secrets = secrets;
  }

  /** All providers with their keys. A key that somebody has written into the file counts before the stored one. */
  async read(): Promise<Record<string, ProviderDefinition>> {
    const entries = Object.entries(providersIn(await this.#file.read()));
    return Object.fromEntries(
      entries.map(([id, entry]) => {
        const apiKey = entry?.apiKey || this.#secrets.get(KEY_PREFIX + id) || undefined;
        return [id, { ...(entry as Entry), apiKey }];
      }),
    );
  }

  /** Replaces one provider's entry whole. */
  async save(providerId: string, { apiKey, ...definition }: Entry): Promise<void> {
    await this.#file.change((content) => {
      const providers = providersIn(content);
      // JSON leaves out undefined members, so they must not count as a difference from the file.
      const entry = JSON.parse(JSON.stringify(definition)) as Entry;
      if (isDeepStrictEqual(providers[providerId], entry)) return undefined;
      return { ...content, providers: { ...providers, [providerId]: entry } };
    });
    // The key of the hosted models is valid only while the user is signed in, so it is not stored.
    const key = definition.configuredAs === HOSTED_PROVIDER_ID ? "" : (apiKey ?? "");
    const name = KEY_PREFIX + providerId;
    if (key === (this.#secrets.get(name) ?? "")) return;
    try {
      await (key ? this.#secrets.set(name, key) : this.#secrets.delete(name));
    } catch (error) {
      // No reason to fail: the run that is starting has been given its key already.
      log("models", `Failed to keep the key of ${providerId}:`, error);
    }
  }

  /** Removes the keys that came from one provider of the settings, also those that earlier versions left in the file. */
  async forgetKeysOf(configuredId: string): Promise<void> {
    const key = this.#secrets.get(providerSecretName(configuredId));
    const entries = Object.entries(providersIn(await this.#file.read()));
    const made = entries.filter(
      ([, entry]) => entry?.configuredAs === configuredId || (key && entry?.apiKey === key),
    );
    await this.#forget(made.map(([id]) => id));
  }

  /** Removes the keys of all entries that this program has written; `isOurs` is false for those of somebody else. */
  async forgetAllKeys(isOurs: (providerId: string) => boolean): Promise<void> {
    const inFile = Object.keys(providersIn(await this.#file.read())).filter(isOurs);
    const names = this.#secrets.list().filter((name) => name.startsWith(KEY_PREFIX));
    await this.#forget([...inFile, ...names.map((name) => name.slice(KEY_PREFIX.length))]);
  }

  async #forget(ids: string[]): Promise<void> {
    for (const id of ids) if (this.#secrets.get(KEY_PREFIX + id)) await this.#secrets.delete(KEY_PREFIX + id);
    await this.#file.change((content) => {
      const entries = ids.flatMap((id) => providersIn(content)[id] ?? []).filter(({ apiKey }) => apiKey);
      for (const entry of entries) delete entry.apiKey;
      return entries.length > 0 ? content : undefined;
    });
  }
}

function providersIn({ providers }: Record<string, unknown>): Record<string, Entry | undefined> {
  return isRecord(providers) ? (providers as Record<string, Entry>) : {};
}
