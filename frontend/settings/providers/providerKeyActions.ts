import { HOSTED_PROVIDER_ID, providerSecretName } from "../../../shared/providers.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { useToastStore } from "../../shell/toasts/toastStore.ts";
import { forgetPlainKeys, isPlainKey } from "../settingsPersistence.ts";
import type { GetSettings, KeyActions, KeySettings, SetSettings } from "../settingsState.ts";
import { signedOutElsewhere } from "./codexSubscription.ts";
import { hostedService } from "./hostedService.ts";
import type { ProviderKeyWriter } from "./ProviderKeyWriter.ts";
import {
  getActiveProvider,
  getActiveProviderAndModel,
  reconcileActiveProvider,
} from "./providerSelection.ts";
import { clearProviderKeys, getSecret, listFailedSecrets, setSecret } from "./secretStore.ts";

const log = createLogger("secrets");

/** Keys live in the host's secret store; the settings only hold them in memory. */
export function createKeyActions(
  set: SetSettings,
  get: GetSettings,
  keyWriter: ProviderKeyWriter,
): KeySettings & KeyActions {
  const providerSecretHydrations = new Map<string, Promise<void>>();

  async function loadKey(providerId: string): Promise<void> {
    const keyOf = () => get().providers.find(({ id }) => id === providerId)?.apiKey;
    const before = keyOf();
    try {
      const stored = await getSecret(providerSecretName(providerId));
      // If the user has entered a newer key during the read, or one that is not written yet, the stored key is out of
      // date.
      const isOutdated = keyWriter.isWriting(providerId) || keyOf() !== before;
      if (get().secretStoreError === null && (!stored || isOutdated || stored === before)) return;
      set((state) => {
        state.secretStoreError = null;
        const provider = state.providers.find(({ id }) => id === providerId);
        if (provider && stored && !isOutdated) provider.apiKey = stored;
      });
    } catch (error) {
      log.warn(`hydrate provider key failed (${providerId})`, error);
      set((state) => {
        state.secretStoreError = error instanceof Error ? error.message : String(error);
      });
    }
  }

  async function movePlainKeys(): Promise<void> {
    const plain = get().providers.filter(isPlainKey);
    try {
      await Promise.all(plain.map(({ id, apiKey }) => setSecret(providerSecretName(id), apiKey)));
      forgetPlainKeys();
      if (plain.length > 0) log.info(`migrated ${plain.length} legacy plaintext key(s) to encrypted store`);
    } catch (error) {
      log.warn("backfill failed, staying in plaintext-fallback mode", error);
    }
  }

  async function findUndecryptableKeys(): Promise<string[]> {
    try {
      const failed = await listFailedSecrets();
      if (failed.length > 0) log.warn("decrypt failed for keys", failed);
      return failed;
    } catch (error) {
      log.warn("listFailedSecrets failed", error);
      return [];
    }
  }

  return {
    failedSecretKeys: [],
    unsavedKeyProviders: [],
    secretStoreError: null,

    async bootstrapSecrets() {
      const active = getActiveProvider(get());
      // Not the hosted provider's key: that comes from an outside service, and the start must not wait for one.
      if (active && !active.isEnterprise) await get().hydrateProviderSecret(active.id);
      if (!get().secretStoreError) {
        await movePlainKeys();
        const failed = await findUndecryptableKeys();
        // Any change also saves the settings again. That removes the keys that have just moved to the secret store.
        set((state) => {
          state.failedSecretKeys = failed;
        });
      }
      if (getActiveProviderAndModel(get())) return;
      // No usable model is selected. To choose the best provider, all keys have to be known.
      const enabled = get().providers.filter(({ enabled, isEnterprise }) => enabled && !isEnterprise);
      await Promise.all(enabled.map(({ id }) => get().hydrateProviderSecret(id)));
      set(reconcileActiveProvider);
    },

    hydrateProviderSecret(providerId) {
      if (providerId === HOSTED_PROVIDER_ID) return hostedService().then((service) => service.loadKey());
      const pending = providerSecretHydrations.get(providerId);
      if (pending) return pending;
      const load = loadKey(providerId).finally(() => providerSecretHydrations.delete(providerId));
      providerSecretHydrations.set(providerId, load);
      return load;
    },

    async clearAllStoredKeys() {
      const ids = get().providers.map(({ id }) => id);
      try {
        await clearProviderKeys(ids);
      } catch (error) {
        log.warn("clearAll backend failed", error);
        // The keys could not be deleted, and stay in use. They are written again, because the host may otherwise still
        // delete them with its next successful write.
        for (const { id, apiKey, isEnterprise } of get().providers)
          if (apiKey && !isEnterprise) keyWriter.write(id, apiKey);
        const { keysNotClearedTitle, keysNotClearedDetail } = getI18n().settings;
        useToastStore.getState().addToast({
          type: "error",
          title: keysNotClearedTitle,
          message: keysNotClearedDetail,
          duration: 8000,
        });
        return;
      }
      keyWriter.forget(ids);
      signedOutElsewhere.emit();
      set((state) => {
        state.failedSecretKeys = [];
        for (const provider of state.providers) {
          provider.apiKey = "";
          provider.status = "unchecked";
        }
      });
    },
  };
}
