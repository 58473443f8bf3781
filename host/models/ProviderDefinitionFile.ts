import { isDeepStrictEqual } from "node:util";
import type { ProviderDefinition } from "../../runtime/models/types.ts";
import { isRecord } from "../../shared/isRecord.ts";
import type { PrivateJsonFile } from "./PrivateJsonFile.ts";

/** The providers in `models.json`, by provider id. Every other member of the file stays as it is. */
export class ProviderDefinitionFile {
  readonly #file: PrivateJsonFile;

  constructor(file: PrivateJsonFile) {
    this.#file = file;
  }

  async read(): Promise<Record<string, ProviderDefinition>> {
    return providersIn(await this.#file.read());
  }

  /** Replaces one provider's entry whole. */
  save(providerId: string, definition: ProviderDefinition): Promise<void> {
    return this.#file.change((content) => {
      const providers = providersIn(content);
      // Absent members are not written, so they must not count as a difference.
      const entry = JSON.parse(JSON.stringify(definition)) as ProviderDefinition;
      if (isDeepStrictEqual(providers[providerId], entry)) return undefined;
      return { ...content, providers: { ...providers, [providerId]: entry } };
    });
  }
}

function providersIn({ providers }: Record<string, unknown>): Record<string, ProviderDefinition> {
  return isRecord(providers) ? (providers as Record<string, ProviderDefinition>) : {};
}
