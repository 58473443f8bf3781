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
  /** Milliseconds for one request; absent, 0 or less means the default. */
  timeout?: number;
  /** True when absent. */
  enabled?: boolean;
  /** A server of the system's own, which the user cannot change. */
  internal?: boolean;
}
