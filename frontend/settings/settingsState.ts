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

/** The parts of the store are written as functions of these two. */
export type SetSettings = (change: (state: Draft<SettingsStore>) => void) => void;
export type GetSettings = () => SettingsStore;

export interface ProviderSettings {
  /** In the order in which they were added; the hosted provider always stands in front. */
  providers: ProviderConfig[];
  /** What new conversations use. It may name a model that cannot run (any more): ask `providerSelection.ts`. */
  activeModel: ActiveModelSelection;
  /** The three latest choices, newest first. */
  recentModels: ActiveModelSelection[];
  /** A choice of the hosted provider that waits until its models are known again. */
  pendingEnterpriseModel: ActiveModelSelection | null;
}

export interface ProviderActions {
  /** Answers the id of the new provider. */
  addProvider(provider: Omit<ProviderConfig, "id" | "status" | "sortOrder">): string;
  /** Name only what changes: an `apiKey` in the patch, even an empty one, replaces the stored key. */
  updateProvider(id: string, patch: Partial<ProviderConfig>): void;
  removeProvider(id: string): void;
  selectModel(providerId: string, modelId: string): void;
  /** For a choice that holds for one conversation only. */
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
  /** Takes the active provider's key and what older versions left in the settings; once, at the start. */
  bootstrapSecrets(): Promise<void>;
  /** Brings a provider's key into memory. Never fails: see `secretStoreError`. */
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
  /** By activation key; wins over `disabledSkills`. */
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
  /** The sidebar leaves out what has not changed for some time. */
  autoHideInactiveConversations: boolean;
  lastUpdateCheck: number;
  lastNotifiedUpdateVersion: string;
  /** An older version kept the connectors here. They stay while they can't be moved to their own store. */
  mcpServers?: McpServerConfig[];
}

export interface PreferenceActions {
  setPermissionMode(mode: PermissionMode): void;
  setImageGenerationModel(providerId: string, modelId: string): void;
  /** Project skills that have not been seen before are switched off. */
  initializeProjectSkillActivation(keys: string[]): void;
  setSkillActivation(key: string, enabled: boolean): void;
  toggleAgentEnabled(name: string): void;
  /** A theme of the user's own choice ends following the system. */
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

/** Begins anew with every start. */
export interface ViewState {
  viewMode: string;
  activeToolboxTab: ToolboxTab;
  toolboxSearchQuery: string;
  systemSettingsOpen: boolean;
  activeSystemTab: string;
  updateChecking: boolean;
  updateInfo: UpdateInfo | null;
  updateDownloadProgress: { downloaded: number; total: number } | null;
  /** Why the update that is known has not been downloaded. */
  updateFailure: FailureReport | null;
  /** A downloaded update waits for a restart. */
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
