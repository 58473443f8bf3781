import { create } from "zustand";
import { persist } from "zustand/middleware";
import { immer } from "zustand/middleware/immer";
import { initLanguage } from "../shell/i18n/language.ts";
import { onFlush } from "../shell/pageLifecycle.ts";
import { createPreferences, createViewState } from "./preferences.ts";
import { createHostedProviderActions } from "./providers/hostedProviderActions.ts";
import { ProviderKeyWriter } from "./providers/ProviderKeyWriter.ts";
import { createProviderActions } from "./providers/providerActions.ts";
import { createKeyActions } from "./providers/providerKeyActions.ts";
import { settingsPersistence } from "./settingsPersistence.ts";
import type { SettingsStore } from "./settingsState.ts";

/** Everything that the user has chosen, kept in the page's local storage; keys excepted. */
export const useSettingsStore = create<SettingsStore>()(
  persist(
    immer((set, get) => {
      const keyWriter = new ProviderKeyWriter((providerIds) =>
        set((state) => {
          state.unsavedKeyProviders = providerIds;
        }),
      );
      onFlush(() => keyWriter.flush());
      return {
        ...createProviderActions(set, get, keyWriter),
        ...createHostedProviderActions(set, keyWriter),
        ...createKeyActions(set, get, keyWriter),
        ...createPreferences(set),
        ...createViewState(set),
      };
    }),
    settingsPersistence,
  ),
);

// `create` has already loaded the stored settings, and no view has been drawn yet: so the first one is in the right
// language.
initLanguage(useSettingsStore.getState().language);

export const { hydrateProviderSecret } = useSettingsStore.getState();
