import { MCP_STATUS_CHANGED, type McpServerConfig } from "../../../shared/mcp.ts";
import { once } from "../../../shared/once.ts";
import { realtimeClient } from "../../shell/api/RealtimeClient.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { onFlush } from "../../shell/pageLifecycle.ts";
import { restoreSecrets, secretsSettled, useMCPStore } from "./mcpStore.ts";

const log = createLogger("MCP");

const warn = (error: unknown) => log.warn("Failed to refresh server configurations:", error);

/** Settles when the servers have their secrets and follow their templates. Each run waits for that. Never rejects. */
export const serversRestored = once(async () => {
  await restoreSecrets();
  if (![...useMCPStore.getState().servers.values()].some(({ templateId }) => templateId)) return;
  await import("./templateConfigs.ts")
    .then((templates) => templates.refreshMarketplaceMCPConfigs())
    .catch(warn);
});

export async function configuredServers(): Promise<McpServerConfig[]> {
  await serversRestored();
  return [...useMCPStore.getState().servers.values()].map(({ config }) => config);
}

/** Takes over the servers' states that the host reports, until the returned function is called. */
export function initMCPStoreSync(): () => void {
  const { servers, applySnapshot, refreshStatus } = useMCPStore.getState();
  const stops = [realtimeClient.on(MCP_STATUS_CHANGED, applySnapshot), onFlush(secretsSettled)];
  if (servers.size > 0) serversRestored().then(refreshStatus).catch(warn);
  return () => {
    for (const stop of stops) stop();
  };
}
