/*
 * Holds the user's providers, the active model and the recent models, with the actions that change
 * them. Each action changes the state through `set`, and the ones that touch a key also pass it to
 * `keyWriter`. Selecting a model also remembers it as recent, which in turn starts loading its
 * provider's key.
 */
import type { ActiveModelSelection } from "../../../shared/providers.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { showFailure } from "../../shell/toasts/showFailure.ts";
import type { GetSettings, ProviderActions, ProviderSettings, SetSettings } from "../settingsState.ts";
import { signOut } from "./codexSubscription.ts";
import type { ProviderKeyWriter } from "./ProviderKeyWriter.ts";
import { createDefaultProviders } from "./providerCatalog.ts";
import { firstModelOf, isCodexSubscriptionProvider } from "./providerSelection.ts";

const RECENT_MODELS = 3;

export function createProviderActions(
  set: SetSettings,
  get: GetSettings,
  keyWriter: ProviderKeyWriter,
): ProviderSettings & ProviderActions {
  return {
    providers: createDefaultProviders(),
    activeModel: { providerId: "", modelId: "" },
    recentModels: [],
    pendingEnterpriseModel: null,

    addProvider(config) {
      const id = generateProviderId();
      const provider = {
        ...config,
        id,
        baseUrl: config.baseUrl.trim(),
        apiKey: config.apiKey.trim(),
        status: "unchecked" as const,
        sortOrder: get().providers.length,
      };
      set((state) => {
        // Has to be asked before the push, since the new provider may itself be enabled. Only the
        // first enabled provider takes over the active model; later ones leave the user's choice
        // alone.
        const first = !state.providers.some(({ enabled }) => enabled);
        state.providers.push(provider);
        if (first && provider.enabled && provider.models.length > 0)
          state.activeModel = firstModelOf(provider);
      });
      keyWriter.write(id, provider.apiKey);
      return id;
    },

    updateProvider(id, patch) {
      // A copy, so that the trimming below doesn't alter the caller's object.
      const changes = { ...patch };
      if (changes.baseUrl !== undefined) changes.baseUrl = changes.baseUrl.trim();
      // A patch with `apiKey: undefined` clears the key, while a patch without that property
      // leaves it as it is.
      if ("apiKey" in changes) changes.apiKey = changes.apiKey?.trim() ?? "";
      set(({ providers }) => {
        const provider = providers.find((one) => one.id === id);
        if (provider) Object.assign(provider, changes);
      });
      if (changes.apiKey !== undefined) keyWriter.write(id, changes.apiKey);
    },

    removeProvider(id) {
      // Read before the state drops the provider, because the check for the subscription below
      // still needs it.
      const removed = get().providers.find((provider) => provider.id === id);
      set((state) => {
        state.providers = state.providers.filter((provider) => provider.id !== id);
        if (state.activeModel.providerId === id)
          state.activeModel = firstModelOf(state.providers.find(({ enabled }) => enabled));
      });
      keyWriter.write(id, "");
      if (removed && isCodexSubscriptionProvider(removed))
        signOut().catch((error) => showFailure(getI18n().settings.signOutFailed, error));
    },

    selectModel(providerId, modelId) {
      set((state) => {
        state.activeModel = { providerId, modelId };
        // An explicit choice outdates the remembered hosted model, which would otherwise become
        // active again at the next sign-in.
        state.pendingEnterpriseModel = null;
      });
      get().rememberRecentModel({ providerId, modelId });
    },

    rememberRecentModel(selection) {
      set((state) => {
        // With A, B, C remembered, choosing B gives B, A, C, and then choosing D gives D, B, A.
        const others = state.recentModels.filter((recent) => !isSameModel(recent, selection));
        state.recentModels = [selection, ...others].slice(0, RECENT_MODELS);
      });
      void get().hydrateProviderSecret(selection.providerId);
    },
  };
}

function isSameModel(one: ActiveModelSelection, other: ActiveModelSelection): boolean {
  return one.providerId === other.providerId && one.modelId === other.modelId;
}

function generateProviderId(): string {
  // The time in base 36, then up to six random characters, so that ids made in the same
  // millisecond still differ in all likelihood. `slice(2)` drops the leading "0.".
  return Date.now().toString(36) + Math.random().toString(36).slice(2, 8);
}
