import type { Draft } from "immer";
import type { FailureReport } from "../../shared/failures/Failure.ts";
import type { McpServerConfig } from "../../shared/mcp.ts";
import type { ActiveModelSelection, EnterpriseUsageSummary, ProviderConfig } from "../../shared/providers.ts";
import type { LanguageSetting } from "../shell/i18n/language.ts";
import type { EnterpriseModelConfig } from "./providers/hostedService.ts";

export type SettingsStore = ProviderSettings &
  ProviderActions &
  HostedProviderActions &
  KeySettings &
  KeyActions &
  Preferences &
  PreferenceActions &
  ViewState &
  ViewActions;

/** Zustand's `set` and `get`. The parts of the store are functions that take these two. */
export type SetSettings = (change: (state: Draft<SettingsStore>) => void) => void;
export type GetSettings = () => SettingsStore;

export interface ProviderSettings {
  /** In the order in which they were added; the hosted provider always stands in front. */
  providers: ProviderConfig[];
  /** The model for new conversations. It may be unable to run, or gone: use the functions of `providerSelection.ts`. */
  activeModel: ActiveModelSelection;
  /** The three latest choices, newest first. */
  recentModels: ActiveModelSelection[];
  /**
   * The hosted model that was in use when the hosted provider went away, as after a sign-out. It is selected again when
   * the provider is back.
   */
  pendingEnterpriseModel: ActiveModelSelection | null;
}

export interface ProviderActions {
  /** Returns the new provider's id. */
  addProvider(provider: Omit<ProviderConfig, "id" | "status" | "sortOrder">): string;
  /** Name only what changes: an `apiKey` in the patch, even an empty one, replaces the stored key. */
  updateProvider(id: string, patch: Partial<ProviderConfig>): void;
  removeProvider(id: string): void;
  selectModel(providerId: string, modelId: string): void;
  /** Adds a model to `recentModels` without making it the default, for a choice that only concerns one conversation. */
  rememberRecentModel(selection: ActiveModelSelection): void;
}

export interface HostedProviderActions {
  setEnterpriseModelConfig(config: EnterpriseModelConfig, source?: "account" | "local"): void;
  clearEnterpriseModelConfig(): void;
  /** Does nothing when the hosted provider has another token by now. */
  setEnterpriseModelUsage(token: string, summary: EnterpriseUsageSummary): void;
}

export interface KeySettings {
  /** Secret-store entries that could not be decrypted at the last start. */
  failedSecretKeys: string[];
  /** Providers whose newest key is only in memory, because the secret store refused it; it is tried again. */
  unsavedKeyProviders: string[];
  /** Why the secret store could not be read the last time; null once a read has worked again. */
  secretStoreError: string | null;
}

export interface KeyActions {
  /**
   * Called once at the start. Reads the key of the provider in use, and moves the keys that older versions had saved
   * within the settings into the secret store.
   */
  bootstrapSecrets(): Promise<void>;
  /**
   * Brings a provider's key into memory. Never fails: if the secret store can't be read, `secretStoreError` says why.
   */
  hydrateProviderSecret(providerId: string): Promise<void>;
  /** When the secret store refuses, the keys stay and the user is told. */
  clearAllStoredKeys(): Promise<void>;
}

export type PermissionMode = "smart" | "autonomous";

export interface Preferences {
  permissionMode: PermissionMode;
  agentMaxTurns?: number;
  maxOutputTokens?: number;
  imageGenerationModel?: ActiveModelSelection;
  disabledSkills: string[];
  /** Whether a skill is on, by its activation key. Takes precedence over `disabledSkills`. */
  skillActivationOverrides: Record<string, boolean>;
  disabledAgents: string[];
  sandboxEnabled: boolean;
  theme: "light" | "dark";
  followSystemTheme: boolean;
  language: LanguageSetting;
  userNickname: string;
  /** A data URL, or empty. */
  userAvatar: string;
  sidebarCollapsed: boolean;
  sidebarWidth: number;
  rightPanelCollapsed: boolean;
  preventSleep: boolean;
  /** Whether the sidebar hides conversations that have not changed for some time. */
  autoHideInactiveConversations: boolean;
  lastUpdateCheck: number;
  lastNotifiedUpdateVersion: string;
  /** Where an older version kept the MCP servers. Set only as long as they could not be moved into their own store. */
  mcpServers?: McpServerConfig[];
}

export interface PreferenceActions {
  setPermissionMode(mode: PermissionMode): void;
  setImageGenerationModel(providerId: string, modelId: string): void;
  /** Switches a project's skills off when they are seen for the first time. */
  initializeProjectSkillActivation(keys: string[]): void;
  setSkillActivation(key: string, enabled: boolean): void;
  toggleAgentEnabled(name: string): void;
  /** Sets the theme that the user has chosen. From then on the theme no longer follows the system's. */
  setTheme(theme: Preferences["theme"]): void;
  setFollowSystemTheme(follow: boolean): void;
  syncThemeFromSystem(theme: Preferences["theme"]): void;
  setLanguage(language: LanguageSetting): void;
  setUserNickname(nickname: string): void;
  setUserAvatar(avatar: string): void;
  toggleSidebar(): void;
  setSidebarWidth(width: number): void;
  setRightPanelCollapsed(collapsed: boolean): void;
  setPreventSleep(on: boolean): void;
  setAutoHideInactiveConversations(hide: boolean): void;
  setLastUpdateCheck(time: number): void;
  setLastNotifiedUpdateVersion(version: string): void;
}

export interface UpdateInfo {
  /** Without a leading "v". */
  version: string;
  currentVersion: string;
  releaseNotes: string;
  releaseUrl: string;
  publishedAt: string;
}

export type ToolboxTab = "skills" | "agents" | "mcp";

/** What the window shows. It is not saved, and begins with its defaults at each start. */
export interface ViewState {
  viewMode: string;
  activeToolboxTab: ToolboxTab;
  toolboxSearchQuery: string;
  systemSettingsOpen: boolean;
  activeSystemTab: string;
  updateChecking: boolean;
  updateInfo: UpdateInfo | null;
  updateDownloadProgress: { downloaded: number; total: number } | null;
  /** Why the available update could not be downloaded. */
  updateFailure: FailureReport | null;
  /** An update has been downloaded, and is installed with the next restart. */
  updateInstalling: boolean;
}

export interface ViewActions {
  setViewMode(mode: string): void;
  setActiveToolboxTab(tab: ToolboxTab): void;
  setToolboxSearchQuery(text: string): void;
  closeToolbox(): void;
  openSystemSettings(tab?: string): void;
  setActiveSystemTab(tab: string): void;
  closeSystemSettings(): void;
  setUpdateChecking(checking: boolean): void;
  setUpdateInfo(info: UpdateInfo | null): void;
  setUpdateDownloadProgress(progress: ViewState["updateDownloadProgress"]): void;
  setUpdateFailure(failure: FailureReport | null): void;
  setUpdateInstalling(installing: boolean): void;
}
