import type { Model } from "../types.ts";
import { catalogue } from "./catalogue.ts";

/** Model ids are compared in this form: people write them with capitals, spaces and underscores. */
export function normalizeId(value: string): string {
  return value.trim().toLowerCase().replace(/\s+/g, "-").replace(/_+/g, "-").replace(/-+/g, "-");
}

/** The last part of a path, such as "gpt-4o" in "openai/gpt-4o". */
export function leaf(value: string): string {
  return (
    value
      .replaceAll("\\", "/")
      .split("/")
      .findLast((part) => part !== "") ?? value
  );
}

/** The models of one built-in provider. */
export function providerEntries(providerId: string): ReadonlyMap<string, Model> | undefined {
  const id = normalizeId(providerId);
  const find = (wanted: string) => catalogue.find((provider) => provider.id === wanted)?.models;
  return find(id) ?? find(leaf(id));
}

/** Finds a model in the catalogue of a built-in provider, even if its id is written in another way. */
export function getRuntimeModelMetadata(providerId: string, modelId: string): Model | undefined {
  const entries = providerEntries(providerId);
  if (!entries || !modelId) return undefined;
  const requested = normalizeId(modelId);
  const requestedLeaf = leaf(requested);
  const exact = entries.get(requested) ?? entries.get(requestedLeaf);
  if (exact) return exact;
  const named = [...entries.values()].map((entry) => ({ entry, leaf: leaf(normalizeId(entry.id)) }));
  const sameLeaf = named.find((candidate) => candidate.leaf === requestedLeaf);
  if (sameLeaf) return sameLeaf.entry;

  // The id may be the short name of a model family. Then the member with the shortest id is meant. An id below 8
  // characters would match by chance.
  if (requestedLeaf.length < 8 || !requestedLeaf.includes("-")) return undefined;
  const family = named.filter((candidate) => candidate.leaf.startsWith(`${requestedLeaf}-`));
  return family.sort((one, other) => one.leaf.length - other.leaf.length)[0]?.entry;
}

/**
 * Finds a model among those of all providers, for endpoints that belong to none of them. The entry of the model's own
 * maker is preferred.
 */
export function findRuntimeModel(modelId: string): Model | undefined {
  return modelsByLeaf().get(leaf(normalizeId(modelId)));
}

let knownByLeaf: ReadonlyMap<string, Model> | undefined;

function modelsByLeaf(): ReadonlyMap<string, Model> {
  if (knownByLeaf) return knownByLeaf;
  const known = new Map<string, Model>();
  for (const { models } of catalogue.toSorted((a, b) => Number(b.isVendor) - Number(a.isVendor))) {
    for (const entry of models.values()) {
      const id = leaf(normalizeId(entry.id));
      if (!known.has(id)) known.set(id, entry);
    }
  }
  knownByLeaf = known;
  return known;
}
