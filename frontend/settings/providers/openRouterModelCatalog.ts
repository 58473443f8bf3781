/*
 * Keeps OpenRouter's list of models in a persisted store and passes it on to the runtime's
 * capability code. A refresh fetches the list, normalizes it and sets it in the store; the
 * subscription further down then hands over the new models. Until a refresh succeeds, the list
 * kept from an earlier session stays in use.
 */
import { create } from "zustand";
import { createJSONStorage, persist } from "zustand/middleware";
import {
  normalizeCatalog,
  type OpenRouterModels,
  provideOpenRouterModels,
} from "../../../runtime/models/capabilities/openRouterCatalog.ts";
import { pageStorage } from "../../conversations/storage/pageStorage.ts";
import { getDesktopFetch } from "../../shell/api/proxyFetch.ts";
import { createLogger } from "../../shell/logging/logger.ts";

const log = createLogger("OpenRouterCatalog");

const OPENROUTER_MODELS_URL = "https://openrouter.ai/api/v1/models";
const REQUEST_TIMEOUT_MS = 20_000;

interface OpenRouterModelCatalog {
  models: OpenRouterModels;
  /** When the list was last read, in milliseconds since the epoch. */
  updatedAt?: number;
  refreshState: "idle" | "loading" | "ready" | "error";
  /** Reads the list anew; a failure leaves the last one in place. Never rejects. */
  refresh(): Promise<void>;
}

let refreshing: Promise<void> | undefined;

/** OpenRouter's public list of models. It tells what a model can do where our own catalogue does not know it. */
export const useOpenRouterModelCatalogStore = create<OpenRouterModelCatalog>()(
  persist(
    (set) => ({
      models: {},
      refreshState: "idle",
      refresh() {
        // Calls made during a refresh share its promise, so two requests never overlap. It is
        // cleared on success and failure alike, since otherwise no later call could read the list
        // again.
        refreshing ??= refreshOnce().finally(() => {
          refreshing = undefined;
        });
        return refreshing;

        async function refreshOnce() {
          set({ refreshState: "loading" });
          try {
            set({ models: await fetchCatalog(), updatedAt: Date.now(), refreshState: "ready" });
          } catch (error) {
            log.warn("refresh failed", error);
            set({ refreshState: "error" });
          }
        }
      },
    }),
    {
      name: "tavo-openrouter-model-catalog-v1",
      storage: createJSONStorage(() => pageStorage),
      // `refreshState` is left out, so a page closed in the middle of a request doesn't start
      // again as "loading".
      partialize: ({ models, updatedAt }) => ({ models, updatedAt }),
    },
  ),
);

provideOpenRouterModels(useOpenRouterModelCatalogStore.getState().models);
useOpenRouterModelCatalogStore.subscribe(({ models }, previous) => {
  // A change of `refreshState` alone keeps the same `models` object and is not passed on.
  if (models !== previous.models) provideOpenRouterModels(models);
});

export function bootstrapOpenRouterModelCatalog(): void {
  void useOpenRouterModelCatalogStore.getState().refresh();
}

async function fetchCatalog(): Promise<OpenRouterModels> {
  const fetchOutside = await getDesktopFetch();
  const response = await fetchOutside(OPENROUTER_MODELS_URL, {
    headers: { Accept: "application/json" },
    signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`OpenRouter catalog request failed (${response.status})`);
  const { data } = Object(await response.json()) as { data?: unknown };
  // An empty list counts as a failure, so it can't replace the last good one.
  if (!Array.isArray(data) || data.length === 0) throw new Error("OpenRouter catalog returned no models");
  return normalizeCatalog(data);
}
