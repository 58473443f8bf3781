import { isRecord } from "../../shared/isRecord.ts";
import type { McpServerConfig } from "../../shared/mcp.ts";
import { createLogger } from "../shell/logging/logger.ts";

const log = createLogger("settings");

/** The entry of the MCP server store in `localStorage`, with the version of its format. */
export const MCP_STORE_DOCUMENT = { name: "tavo-mcp-store", version: 2 };

/**
 * Older settings contained the list of MCP servers. Moves it into the entry of their own store, which must not have
 * read the entry yet. If that fails, returns the servers: they then stay in the settings, and the next start tries
 * again.
 */
export function moveMcpServers(servers: unknown): McpServerConfig[] | undefined {
  if (!Array.isArray(servers) || servers.length === 0) return undefined;
  try {
    const stored = JSON.parse(localStorage.getItem(MCP_STORE_DOCUMENT.name) ?? "{}");
    const known = stored.state?.servers ?? {};
    const moved = servers
      .filter((server) => isRecord(server) && server.name && !Object.hasOwn(known, String(server.name)))
      .map((server) => [
        server.name,
        { config: { enabled: true, ...server }, status: "disconnected", tools: [] },
      ]);
    const state = { ...stored.state, servers: { ...Object.fromEntries(moved), ...known } };
    localStorage.setItem(
      MCP_STORE_DOCUMENT.name,
      JSON.stringify({ version: MCP_STORE_DOCUMENT.version, ...stored, state }),
    );
    return undefined;
  } catch (error) {
    log.warn("connectors not moved", error);
    return servers;
  }
}
