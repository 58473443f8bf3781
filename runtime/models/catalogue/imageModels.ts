/*
 * Lists the image models of the built-in providers and what each takes and gives. The outer map is
 * keyed by provider id and the inner one by the exact model id, so a lookup must use the id as it
 * is written here.
 */
import type { ImageModel } from "../types.ts";

type Modalities = ImageModel["input"];

const image: Modalities = ["image"];
const both: Modalities = ["text", "image"];

/**
 * The output comes before the input here. Both have the same type, so the compiler does not notice
 * if they are swapped.
 */
function imageModels(
  provider: string,
  output: Modalities,
  input: Modalities,
  ids: string[],
): [string, ReadonlyMap<string, ImageModel>] {
  // All models of one call share the same two arrays, so these must not be changed in place.
  return [provider, new Map(ids.map((id) => [id, { id, provider, input, output }]))];
}

/** The models that make images through a provider's own API, by built-in provider and model id. */
export const imageCatalogue: ReadonlyMap<string, ReadonlyMap<string, ImageModel>> = new Map([
  imageModels("openai", image, both, ["gpt-image-2", "gpt-image-1.5", "gpt-image-1", "gpt-image-1-mini"]),
  imageModels("google", both, both, [
    "gemini-3-pro-image-preview",
    "gemini-3.1-flash-image-preview",
    "gemini-2.5-flash-image",
  ]),
  imageModels("xai", image, both, ["grok-imagine-image", "grok-imagine-image-quality"]),
  imageModels("openrouter", both, both, [
    "google/gemini-3-pro-image",
    "google/gemini-3.1-flash-image",
    "google/gemini-3.1-flash-lite-image",
    "google/gemini-2.5-flash-image",
    "openai/gpt-5.4-image-2",
    "openai/gpt-5-image",
    "openai/gpt-5-image-mini",
  ]),
]);
