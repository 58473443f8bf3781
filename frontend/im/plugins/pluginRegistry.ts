import { createLogger } from "../../shell/logging/logger.ts";
import type { NormalizedIMMessage } from "../inbound/NormalizedIMMessage.ts";
import type { IMAdapter } from "../outbound/IMAdapter.ts";

const log = createLogger("IMPlugin");

/** What the rest of the program knows about a plugin's platform. */
export interface IMPluginView {
  platform: string;
  displayName: string;
  shortLabel: string;
  capabilities: { markdown: boolean; card: boolean; messageUpdate: boolean; connectionType: string };
}

export interface IMPluginRegistration {
  manifest: IMPluginView;
  adapter: IMAdapter;
  parseInbound(payload: unknown): NormalizedIMMessage | undefined;
  /** Gets an access token. If this is missing, nothing can be sent through the platform's API. */
  fetchToken?(appId: string, appSecret: string): Promise<{ token: string; expiresAt: number }>;
}

const plugins = new Map<string, IMPluginRegistration>();

/** A platform that is registered again replaces its old entry, and keeps its place in the settings. */
export function registerIMPlugin(registration: IMPluginRegistration): void {
  const { platform, displayName } = registration.manifest;
  plugins.set(platform, registration);
  log.info(`Registered plugin: ${displayName} (${platform})`);
}

export function getIMPlugin(platform: string): IMPluginRegistration | undefined {
  return plugins.get(platform);
}

export function getRegisteredPluginManifests(): IMPluginView[] {
  return [...plugins.values()].map(({ manifest }) => manifest);
}

/**
 * Whether the platform's channels begin as "disconnected", until a connection or a heartbeat reports their status. All
 * others begin as "unheard", until something shows whether they work.
 */
export function needsActiveConnection(platform: string): boolean {
  const plugin = plugins.get(platform);
  if (!plugin) return platform === "feishu";
  return ["websocket", "heartbeat"].includes(plugin.manifest.capabilities.connectionType);
}
