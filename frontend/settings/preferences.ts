import * as language from "../shell/i18n/language.ts";
import type { PreferenceActions, Preferences, SetSettings, ViewActions, ViewState } from "./settingsState.ts";

export function createPreferences(set: SetSettings): Preferences & PreferenceActions {
  const replace = replacerOf<Preferences>(set);

  return {
    permissionMode: "smart",
    disabledSkills: [],
    skillActivationOverrides: {},
    disabledAgents: [],
    sandboxEnabled: true,
    theme: "light",
    followSystemTheme: true,
    language: "system",
    userNickname: "",
    userAvatar: "",
    sidebarCollapsed: false,
    sidebarWidth: 264,
    rightPanelCollapsed: true,
    preventSleep: false,
    autoHideInactiveConversations: false,
    lastUpdateCheck: 0,
    lastNotifiedUpdateVersion: "",

    setPermissionMode: replace("permissionMode"),
    setImageGenerationModel: (providerId, modelId) =>
      replace("imageGenerationModel")({ providerId, modelId }),
    setSkillActivation: (key, enabled) =>
      set((state) => {
        state.skillActivationOverrides[key] = enabled;
      }),
    initializeProjectSkillActivation: (keys) =>
      set((state) => {
        for (const key of keys) state.skillActivationOverrides[key] ??= false;
      }),
    toggleAgentEnabled: (name) =>
      set((state) => {
        state.disabledAgents = toggled(state.disabledAgents, name);
      }),
    setTheme: (theme) =>
      set((state) => {
        state.theme = theme;
        state.followSystemTheme = false;
      }),
    setFollowSystemTheme: replace("followSystemTheme"),
    syncThemeFromSystem: (theme) =>
      set((state) => {
        if (state.followSystemTheme) state.theme = theme;
      }),
    setLanguage(setting) {
      replace("language")(setting);
      language.setLanguage(setting);
    },
    setUserNickname: replace("userNickname"),
    setUserAvatar: replace("userAvatar"),
    toggleSidebar: () =>
      set((state) => {
        state.sidebarCollapsed = !state.sidebarCollapsed;
      }),
    setSidebarWidth: replace("sidebarWidth"),
    setRightPanelCollapsed: replace("rightPanelCollapsed"),
    setPreventSleep: replace("preventSleep"),
    setAutoHideInactiveConversations: replace("autoHideInactiveConversations"),
    setLastUpdateCheck: replace("lastUpdateCheck"),
    setLastNotifiedUpdateVersion: replace("lastNotifiedUpdateVersion"),
  };
}

export function createViewState(set: SetSettings): ViewState & ViewActions {
  const replace = replacerOf<ViewState>(set);

  return {
    viewMode: "chat",
    activeToolboxTab: "skills",
    toolboxSearchQuery: "",
    systemSettingsOpen: false,
    activeSystemTab: "ai-services",
    updateChecking: false,
    updateInfo: null,
    updateDownloadProgress: null,
    updateFailure: null,
    updateInstalling: false,

    setViewMode: replace("viewMode"),
    setActiveToolboxTab: replace("activeToolboxTab"),
    setToolboxSearchQuery: replace("toolboxSearchQuery"),
    closeToolbox: () => replace("viewMode")("chat"),
    openSystemSettings: (tab) =>
      set((state) => {
        state.systemSettingsOpen = true;
        if (tab) state.activeSystemTab = tab;
      }),
    setActiveSystemTab: replace("activeSystemTab"),
    closeSystemSettings: () => replace("systemSettingsOpen")(false),
    setUpdateChecking: replace("updateChecking"),
    setUpdateInfo: replace("updateInfo"),
    setUpdateDownloadProgress: replace("updateDownloadProgress"),
    setUpdateFailure: replace("updateFailure"),
    setUpdateInstalling: replace("updateInstalling"),
  };
}

/** For a field of the store, returns the action that replaces its value. */
function replacerOf<Fields extends Preferences | ViewState>(set: SetSettings) {
  return <Key extends keyof Fields>(key: Key) =>
    (value: Fields[Key]) =>
      set((state) => {
        (state as Fields)[key] = value;
      });
}

function toggled(names: string[], name: string): string[] {
  return names.includes(name) ? names.filter((one) => one !== name) : [...names, name];
}
