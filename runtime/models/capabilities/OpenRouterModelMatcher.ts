import { leaf, normalizeId } from "../catalogue/modelLookup.ts";

/** One model as OpenRouter's public list describes it; only the members that are read. */
export interface OpenRouterModel {
  id: string;
  canonical_slug?: string;
  hugging_face_id?: string | null;
  /** Often the vendor, a colon and the model, with "(free)" at the end. */
  name?: string;
  context_length?: unknown;
  architecture?: { input_modalities?: unknown; output_modalities?: unknown };
  top_provider?: { context_length?: unknown; max_completion_tokens?: unknown };
  supported_parameters?: unknown;
  reasoning?: unknown;
}

interface Candidate {
  record: OpenRouterModel;
  id: string;
  leafId: string;
  identities: string[];
  isFree: boolean;
}

const FREE_VARIANT_PATTERN = /(^|[-_:])free$/i;
const DATE_SUFFIX_PATTERN = /-\d{8}$/;

/** Finds the record that a model id means, however people write it. */
export class OpenRouterModelMatcher {
  readonly #candidates: Candidate[];

  constructor(records: readonly OpenRouterModel[]) {
    this.#candidates = records.map(candidateOf);
  }

  match(modelId: string): OpenRouterModel | undefined {
    const requestedId = normalizeId(modelId);
    if (!requestedId) return undefined;
    const requestedLeaf = leaf(requestedId);
    const requestedCore = withoutFree(requestedLeaf);
    const wantsFree = FREE_VARIANT_PATTERN.test(requestedLeaf);
    // Only a longer id may also match ids that continue it. A short one would match unrelated models by chance.
    const family = requestedCore.length >= 8 && requestedCore.includes("-") ? `${requestedCore}-` : undefined;

    const score = ({ id, leafId, identities, isFree }: Candidate): number => {
      const bonus = wantsFree === isFree ? 20 : 0;
      if (requestedId === id) return 1000 + bonus;
      if (requestedLeaf === leafId) return 950 + bonus;
      if (identities.includes(requestedCore)) return 900 + bonus;
      const relative = family && identities.find((identity) => identity.startsWith(family));
      return relative ? 700 - Math.min(relative.length - requestedCore.length, 100) + bonus : 0;
    };

    let best: { record: OpenRouterModel; score: number } | undefined;
    for (const candidate of this.#candidates) {
      const points = score(candidate);
      if (points > (best?.score ?? 0)) best = { record: candidate.record, score: points };
    }
    return best?.record;
  }
}

function candidateOf(record: OpenRouterModel): Candidate {
  const id = normalizeId(record.id);
  const leafId = leaf(id);
  const slug = leaf(normalizeId(record.canonical_slug ?? "")).replace(DATE_SUFFIX_PATTERN, "");
  const identities = [
    leafId,
    withoutFree(leafId),
    slug,
    leaf(normalizeId(record.hugging_face_id ?? "")),
    normalizeName(record.name ?? ""),
  ];
  return {
    record,
    id,
    leafId,
    identities: [...new Set(identities)].filter(Boolean),
    isFree: FREE_VARIANT_PATTERN.test(leafId),
  };
}

function withoutFree(id: string): string {
  return id.replace(FREE_VARIANT_PATTERN, "");
}

function normalizeName(name: string): string {
  return normalizeId(name.slice(name.indexOf(":") + 1).replace(/\s*\(free\)\s*$/i, ""));
}
