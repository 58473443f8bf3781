import type { McpServer } from "@agentclientprotocol/sdk";
import type { McpServerConfig } from "../../../shared/mcp.ts";

/**
 * Converts the settings of an MCP server that an editor sends by the Agent Client Protocol. Returns undefined for a
 * type of server that the agent can't use.
 */
export function toTavoMcpServer(entry: McpServer): McpServerConfig | undefined {
  const { name } = entry;
  if ("command" in entry) {
    return {
      name,
      transport: "stdio",
      command: entry.command,
      args: [...entry.args],
      env: byName(entry.env),
    };
  }
  if (entry.type !== "http") return undefined;
  return { name, transport: "http", url: entry.url, headers: byName(entry.headers) };
}

function byName(pairs: readonly { name: string; value: string }[]): Record<string, string> {
  return Object.fromEntries(pairs.map(({ name, value }) => [name, value]));
}
