/** One MCP server. With a `url` it is an HTTP server, whatever `transport` says. */
export interface McpServerConfig {
  name: string;
  transport?: "stdio" | "http";
  command?: string;
  args?: string[];
  /** The values are secrets, as are those of `headers`. */
  env?: Record<string, string>;
  url?: string;
  headers?: Record<string, string>;
  /** How many milliseconds a request may take. Absent, 0 or less means the default. */
  timeout?: number;
  /** Whether the server is switched on; true when absent. */
  enabled?: boolean;
  /** A server that belongs to the program itself, so the user can't change it. */
  internal?: boolean;
}

/** The event that brings a `McpStatusSnapshot`. */
export const MCP_STATUS_CHANGED = "mcp:status";

/** The state of the MCP servers in one conversation. */
export interface McpStatusSnapshot {
  servers: {
    name: string;
    /** "connected", "failed", "needs-auth" or "not-connected". */
    status: string;
    toolCount: number;
    disabled: boolean;
  }[];
  totalTools: number;
  connectedCount: number;
  updatedAt: number;
}

export interface McpToolSummary {
  name: string;
  description?: string;
}

/** What a connection test has found. */
export interface McpProbeResult {
  success: boolean;
  tools: McpToolSummary[];
  error?: string;
}

export function transportOf({ transport, url }: Partial<McpServerConfig>): "stdio" | "http" {
  return transport ?? (url ? "http" : "stdio");
}

/**
 * Turns all values into texts, as environment variables and headers need them: in JSON, people write ports and switches
 * without quotes.
 */
export function textRecord(record: Record<string, unknown>): Record<string, string> {
  const textOf = (value: unknown) => (typeof value === "string" ? value : JSON.stringify(value));
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, textOf(value)]));
}
