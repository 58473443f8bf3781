/** The value is a `McpRegistrationRequest`. When `emit` returns, the adapter has written its answer into `result`. */
export const MCP_REGISTER_EVENT = "mcp-adapter:register";

/**
 * The value of this event is a `McpStatusReport`. It is sent when a turn begins, and whenever a server's state changes.
 */
export const MCP_STATUS_EVENT = "mcp-adapter:status";

export type McpServerDefinition = {
  /** The program connects to the server only when a call needs it. */
  lifecycle: "lazy";
  /** The model reaches the server's tools through the gateway tool `mcp`. They are no tools of their own. */
  directTools: false;
  requestTimeoutMs?: number;
} & (McpHttpServer | McpProcessServer);

export interface McpHttpServer {
  url: string;
  headers?: Record<string, string>;
  /** There is no separate sign-in: `headers` already hold all credentials that the server wants. */
  auth: false;
}

export interface McpProcessServer {
  command?: string;
  args?: string[];
  env?: Record<string, string>;
}

export interface McpRegistrationRequest {
  version: 1;
  name: string;
  definition: McpServerDefinition;
  result?: { ok: true; registration: McpRegistration } | { ok: false; error: Error };
}

export interface McpRegistration {
  dispose(): void | Promise<void>;
}

export interface McpServerState {
  status: "connected" | "failed" | "needs-auth" | "not-connected";
  toolCount: number;
}

export interface McpStatusReport {
  version: 1;
  servers: (McpServerState & { name: string; disabled: boolean })[];
}
