import { type OpenRouterModel, OpenRouterModelMatcher } from "./OpenRouterModelMatcher.ts";

/** The keys are model ids, trimmed and in lower case. */
export type OpenRouterModels = Readonly<Record<string, OpenRouterModel>>;

let models: OpenRouterModels = {};
let matcher: OpenRouterModelMatcher | undefined;

/** Sets the current list of OpenRouter's models. Until this is called, no model is found here. */
export function provideOpenRouterModels(current: OpenRouterModels): void {
  models = current;
  matcher = undefined;
}

export function getOpenRouterModelMetadata(modelId: string): OpenRouterModel | undefined {
  const id = modelId.trim().toLowerCase();
  if (!id) return undefined;
  if (Object.hasOwn(models, id)) return models[id];
  matcher ??= new OpenRouterModelMatcher(Object.values(models));
  return matcher.match(id);
}

export function normalizeCatalog(records: readonly unknown[]): OpenRouterModels {
  const named = (records as (OpenRouterModel | null)[]).flatMap((record) => {
    const id = record?.id;
    return typeof id === "string" && id.trim() ? [[id.trim().toLowerCase(), record] as const] : [];
  });
  return Object.fromEntries(named) as OpenRouterModels;
}
