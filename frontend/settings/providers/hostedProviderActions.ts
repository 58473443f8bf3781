import { HOSTED_PROVIDER_ID, type ProviderConfig } from "../../../shared/providers.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import type { HostedProviderActions, SetSettings } from "../settingsState.ts";
import type { ProviderKeyWriter } from "./ProviderKeyWriter.ts";
import { modelFromId } from "./providerCatalog.ts";
import { firstModelOf, reconcileActiveProvider } from "./providerSelection.ts";

/** The store's actions for the hosted provider, which comes with the user's account. Its key is never stored. */
export function createHostedProviderActions(
  set: SetSettings,
  keyWriter: ProviderKeyWriter,
): HostedProviderActions {
  return {
    setEnterpriseModelConfig(config, source = "account") {
      set((state) => {
        const known = state.providers.find(({ id }) => id === HOSTED_PROVIDER_ID);
        const provider: ProviderConfig = {
          id: HOSTED_PROVIDER_ID,
          source: "builtin",
          name: config.ModelServiceName || getI18n().runtime.aiServices.providerEnterprise,
          enabled: true,
          apiFormat: "openai-compatible",
          baseUrl: config.Domain,
          apiKey: config.TokenKey,
          models: config.Models.map((id) => modelFromId(id)),
          status: known?.status ?? "unchecked",
          sortOrder: -1,
          userAdded: true,
          isEnterprise: true,
          enterpriseSource: source,
          // The known balance stays only if the key is still the same, since each key has its own balance.
          ...(known?.apiKey === config.TokenKey && { enterpriseUsage: known.enterpriseUsage }),
        };

        const { activeModel, pendingEnterpriseModel: pending } = state;
        const active = state.providers.find(({ id }) => id === activeModel.providerId);
        const needsNewChoice = known
          ? active === known && !config.Models.includes(activeModel.modelId)
          : provider.models.length > 0 && (!activeModel.modelId || !active?.enabled);
        state.providers = [provider, ...state.providers.filter((one) => one !== known)];
        if (pending && config.Models.includes(pending.modelId)) {
          state.activeModel = pending;
          state.pendingEnterpriseModel = null;
        } else if (needsNewChoice) {
          state.activeModel = firstModelOf(provider);
        }
        // A hosted model is in use again, so the remembered choice is out of date. If it stayed, the next sign-in would
        // replace the user's newer choice with it.
        if (known && state.activeModel.providerId === HOSTED_PROVIDER_ID) state.pendingEnterpriseModel = null;
      });
    },

    clearEnterpriseModelConfig() {
      set((state) => {
        if (state.activeModel.providerId === HOSTED_PROVIDER_ID && state.activeModel.modelId)
          state.pendingEnterpriseModel = state.activeModel;
        state.providers = state.providers.filter(({ id }) => id !== HOSTED_PROVIDER_ID);
        reconcileActiveProvider(state);
      });
      // Deletes the key that older versions had put into the secret store.
      keyWriter.write(HOSTED_PROVIDER_ID, "");
    },

    setEnterpriseModelUsage(token, summary) {
      set(({ providers }) => {
        const provider = providers.find(({ id }) => id === HOSTED_PROVIDER_ID);
        if (provider?.apiKey === token) provider.enterpriseUsage = summary;
      });
    },
  };
}
