import { imageCatalogue } from "./catalogue/imageModels.ts";
import { openrouter } from "./catalogue/providers/openrouter.ts";
import type { ImageModel } from "./types.ts";

interface ListedModel {
  id: string;
  architecture?: { input_modalities?: ImageModel["input"]; output_modalities?: ImageModel["output"] };
}

/** The image models of the built-in providers: those of the catalogue, and newer ones after a refresh. */
export class ImageModelRegistry {
  readonly #fetch: typeof fetch;
  readonly #found = new Map<string, ImageModel>();

  constructor(fetch: typeof globalThis.fetch) {
    this.#fetch = fetch;
  }

  getModel(providerId: string, modelId: string): ImageModel | undefined {
    const found = providerId === openrouter.id ? this.#found.get(modelId) : undefined;
    return found ?? imageCatalogue.get(providerId)?.get(modelId);
  }

  /** Only OpenRouter says in its list which models make images. */
  async refresh(providerId: string): Promise<void> {
    if (providerId !== openrouter.id) return;
    const answer = await this.#fetch(`${openrouter.baseUrl}/models?output_modalities=image`);
    if (!answer.ok) throw new Error(`OpenRouter image models request failed (${answer.status})`);
    const { data } = (await answer.json()) as { data: ListedModel[] };
    for (const { id, architecture } of data) {
      const { input_modalities: input = [], output_modalities: output = [] } = architecture ?? {};
      if (output.includes("image")) this.#found.set(id, { id, provider: providerId, input, output });
    }
  }
}
