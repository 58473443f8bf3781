import type { PersistOptions, PersistStorage } from "zustand/middleware";
import type { ProviderConfig } from "../../shared/providers.ts";
import { getI18n } from "../shell/i18n/language.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";
import { moveMcpServers } from "./mcpServersMove.ts";
import { migrateSettings, SETTINGS_VERSION } from "./migrations.ts";
import type {
  KeySettings,
  Preferences,
  ProviderSettings,
  SettingsStore,
  ViewState,
} from "./settingsState.ts";

const log = createLogger("settings");

type PersistedSettings = ProviderSettings & Preferences;

/** The fields of the store that are not saved, and begin with their default at each start. */
const beginsAnew: Record<keyof (ViewState & KeySettings), true> = {
  viewMode: true,
  activeToolboxTab: true,
  toolboxSearchQuery: true,
  systemSettingsOpen: true,
  activeSystemTab: true,
  updateChecking: true,
  updateInfo: true,
  updateDownloadProgress: true,
  updateFailure: true,
  updateInstalling: true,
  failedSecretKeys: true,
  unsavedKeyProviders: true,
  secretStoreError: true,
};

/** API keys that an older version left unencrypted in the settings. They stay until the secret store has them. */
const plainKeys = new Map<string, string>();

/**
 * Whether this key is one of those that an older version had saved within the settings. A key that the user has changed
 * since is never saved there.
 */
export function isPlainKey({ id, apiKey }: Pick<ProviderConfig, "id" | "apiKey">): boolean {
  return apiKey !== "" && plainKeys.get(id) === apiKey;
}

export function forgetPlainKeys(): void {
  plainKeys.clear();
}

export const settingsPersistence: PersistOptions<SettingsStore, PersistedSettings> = {
  name: "tavo-settings",
  version: SETTINGS_VERSION,
  storage: createStorage(),
  migrate: (state, version) => migrateSettings(state, version) as unknown as PersistedSettings,

  merge(loaded, initial) {
    const settings = { ...initial, ...without(Object(loaded) as Partial<PersistedSettings>, beginsAnew) };
    if (!Array.isArray(settings.providers)) settings.providers = initial.providers;
    settings.mcpServers = moveMcpServers(settings.mcpServers);
    for (const { id, apiKey } of settings.providers) if (apiKey) plainKeys.set(id, apiKey);
    return settings;
  },

  // Saves all fields but those in `beginsAnew`, also unknown ones: they may belong to a newer or older version of the
  // program.
  partialize: (state) => ({
    ...without(state, beginsAnew),
    providers: state.providers.map((provider) => ({
      ...provider,
      apiKey: isPlainKey(provider) ? provider.apiKey : "",
      // A test of the connection ends with the page, so "checking" is not saved.
      status: provider.status === "checking" ? "unchecked" : provider.status,
    })),
  }),
};

function without<Members extends object>(members: Members, names: object): Members {
  return Object.fromEntries(
    Object.entries(members).filter(([name]) => !Object.hasOwn(names, name)),
  ) as Members;
}

/** The page's local storage. If it is full, the user is told, but the action that changed a setting does not fail. */
function createStorage(): PersistStorage<PersistedSettings> {
  let isReported = false;
  /**
   * The text that was saved last. Most changes of the store concern fields that are not saved, and with many models the
   * text is long: it is not written again if it is the same.
   */
  let written: string | null = null;
  return {
    getItem(name) {
      const text = localStorage.getItem(name);
      return text === null ? null : JSON.parse(text);
    },
    setItem(name, value) {
      const text = JSON.stringify(value);
      if (text === written) return;
      try {
        localStorage.setItem(name, text);
        written = text;
        isReported = false;
        window.__TAVOAGENT_STORAGE_COPY__?.renewSoon();
      } catch (error) {
        log.warn("write failed", error);
        if (!isReported)
          useToastStore.getState().addToast({ type: "error", title: getI18n().settings.settingsNotSaved });
        isReported = true;
      }
    },
    removeItem: (name) => localStorage.removeItem(name),
  };
}
