import { isRecord } from "../../../shared/isRecord.ts";
import type { McpServerConfig } from "../../../shared/mcp.ts";
import { pageStorage } from "../../conversations/storage/pageStorage.ts";
import { MCP_STORE_DOCUMENT } from "../../settings/mcpServersMove.ts";
import { type McpServerEntry, type McpServers, mapSecrets, secretValuesOf } from "./McpServerEntry.ts";

/** Reads the stored servers. The fields that are read here are the same in all versions of the document. */
export function loadServers(): McpServers {
  const entries = Object.entries(storedServers()).flatMap(([name, stored]) => {
    if (!isRecord(stored) || !isRecord(stored.config)) return [];
    const config: McpServerConfig = { ...stored.config, name };
    const values = secretValuesOf(config);
    const entry: McpServerEntry = {
      config,
      autoConnect: Boolean(stored.autoConnect ?? config.enabled ?? true),
      status: "disconnected",
      tools: [],
      ...(typeof stored.templateId === "string" && { templateId: stored.templateId }),
      ...(values.length > 0 && { secrets: values.some(Boolean) ? "plain" : "unread" }),
    };
    return [[name, entry] as const];
  });
  return new Map(entries);
}

/**
 * Stores the servers, without the values of their variables and headers: those are in the secret store. Values that are
 * not there yet stay in this document.
 */
export function saveServers(servers: McpServers): void {
  const entries = [...servers].map(([name, { config, autoConnect, templateId, secrets }]) => {
    const saved = secrets === "plain" ? config : { ...config, ...mapSecrets(config, () => "") };
    return [name, { config: saved, autoConnect, templateId, status: "disconnected", tools: [] }];
  });
  const { name, version } = MCP_STORE_DOCUMENT;
  pageStorage.setItem(name, JSON.stringify({ state: { servers: Object.fromEntries(entries) }, version }));
}

function storedServers(): Record<string, unknown> {
  try {
    return Object(JSON.parse(pageStorage.getItem(MCP_STORE_DOCUMENT.name) ?? "{}").state?.servers);
  } catch {
    return {};
  }
}
