import type { CredentialStore, ProviderCredential } from "../../runtime/models/types.ts";
import { isRecord } from "../../shared/isRecord.ts";
import { KeyedQueues } from "../storage/KeyedQueues.ts";
import type { PrivateJsonFile } from "../storage/PrivateJsonFile.ts";

/** The keys and sign-ins of model providers, by provider id, in the file `auth.json`. */
export class RuntimeAuthFileCredentialStore implements CredentialStore {
  readonly #file: PrivateJsonFile;
  readonly #changes = new KeyedQueues();

  constructor(file: PrivateJsonFile) {
    this.#file = file;
  }

  async read(providerId: string): Promise<ProviderCredential | undefined> {
    return credentialOf((await this.#content())[providerId]);
  }

  async list(): Promise<{ providerId: string; type: ProviderCredential["type"] }[]> {
    return Object.entries(await this.#content()).flatMap(([providerId, value]) => {
      const credential = credentialOf(value);
      return credential ? [{ providerId, type: credential.type }] : [];
    });
  }

  modify(
    providerId: string,
    change: (current: ProviderCredential | undefined) => Promise<ProviderCredential | undefined>,
  ): Promise<ProviderCredential | undefined> {
    return this.#changes.run(providerId, async () => {
      const current = credentialOf((await this.#file.read())[providerId]);
      const changed = await change(current);
      if (!changed) return current;
      await this.#file.change((content) => ({ ...content, [providerId]: changed }));
      return changed;
    });
  }

  delete(providerId: string): Promise<void> {
    return this.#changes.run(providerId, () =>
      this.#file.change(({ [providerId]: removed, ...others }) =>
        removed === undefined ? undefined : others,
      ),
    );
  }

  /** A file that can't be read counts as empty. Calls to models then fail because their key is missing. */
  #content(): Promise<Record<string, unknown>> {
    return this.#file.read().catch(() => ({}));
  }
}

/** An entry of the file, if it is a credential. Entries of other kinds are not ours to use. */
export function credentialOf(value: unknown): ProviderCredential | undefined {
  const isCredential = isRecord(value) && (value.type === "oauth" || value.type === "api_key");
  return isCredential ? (value as unknown as ProviderCredential) : undefined;
}
