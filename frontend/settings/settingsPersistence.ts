import type { PersistOptions, PersistStorage } from "zustand/middleware";
import type { ProviderConfig } from "../../shared/providers.ts";
import { getI18n } from "../shell/i18n/language.ts";
import { createLogger } from "../shell/logging/logger.ts";
import { useToastStore } from "../shell/toasts/toastStore.ts";
import { moveMcpServers } from "./mcpServersMove.ts";
import { migrateSettings, SETTINGS_VERSION } from "./migrations.ts";
import type { Preferences, ProviderSettings, SettingsStore } from "./settingsState.ts";

const log = createLogger("settings");

type PersistedSettings = ProviderSettings & Preferences;

/** Keys that an older version left in the document. They stay there until the secret store has them. */
const plainKeys = new Map<string, string>();

/** Whether the document holds this very key; one that the user has changed since never gets there. */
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
    const settings = { ...initial, ...(loaded as Partial<PersistedSettings> | undefined) };
    if (!Array.isArray(settings.providers)) settings.providers = initial.providers;
    settings.mcpServers = moveMcpServers(settings.mcpServers);
    for (const { id, apiKey } of settings.providers) if (apiKey) plainKeys.set(id, apiKey);
    return settings;
  },

  partialize: (state) => ({
    providers: state.providers.map((provider) => ({
      ...provider,
      apiKey: isPlainKey(provider) ? provider.apiKey : "",
      // No check outlives the page.
      status: provider.status === "checking" ? "unchecked" : provider.status,
    })),
    activeModel: state.activeModel,
    recentModels: state.recentModels,
    pendingEnterpriseModel: state.pendingEnterpriseModel,
    permissionMode: state.permissionMode,
    agentMaxTurns: state.agentMaxTurns,
    maxOutputTokens: state.maxOutputTokens,
    imageGenerationModel: state.imageGenerationModel,
    disabledSkills: state.disabledSkills,
    skillActivationOverrides: state.skillActivationOverrides,
    disabledAgents: state.disabledAgents,
    sandboxEnabled: state.sandboxEnabled,
    theme: state.theme,
    followSystemTheme: state.followSystemTheme,
    language: state.language,
    userNickname: state.userNickname,
    userAvatar: state.userAvatar,
    sidebarCollapsed: state.sidebarCollapsed,
    sidebarWidth: state.sidebarWidth,
    rightPanelCollapsed: state.rightPanelCollapsed,
    preventSleep: state.preventSleep,
    autoHideInactiveConversations: state.autoHideInactiveConversations,
    lastUpdateCheck: state.lastUpdateCheck,
    lastNotifiedUpdateVersion: state.lastNotifiedUpdateVersion,
    mcpServers: state.mcpServers,
  }),
};

/** The page's local storage. A full one must not break the action that changed a setting. */
function createStorage(): PersistStorage<PersistedSettings> {
  let isReported = false;
  return {
    getItem(name) {
      const text = localStorage.getItem(name);
      return text === null ? null : JSON.parse(text);
    },
    setItem(name, value) {
      try {
        localStorage.setItem(name, JSON.stringify(value));
        isReported = false;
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
