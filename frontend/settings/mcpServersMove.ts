import { isRecord } from "../../shared/isRecord.ts";
import type { McpServerConfig } from "../../shared/mcp.ts";
import { createLogger } from "../shell/logging/logger.ts";

const log = createLogger("settings");

/** The connector store's document, in the form in which that store saves it. */
export const MCP_STORE_DOCUMENT = { name: "tavo-mcp-store", version: 2 };

/**
 * Older settings held the list of connectors. Moves it into the connector store's document, which must not have
 * been loaded yet, and gives back what has to stay because that failed: it is tried again at the next start.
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
