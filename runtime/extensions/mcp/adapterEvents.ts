/** Takes a `McpRegistrationRequest`; the adapter has answered it when `emit` returns. */
export const MCP_REGISTER_EVENT = "mcp-adapter:register";

/** Brings a `McpStatusReport`: when a turn begins, and whenever a server's state changes. */
export const MCP_STATUS_EVENT = "mcp-adapter:status";

export type McpServerDefinition = {
  /** Connected when a call first needs it. */
  lifecycle: "lazy";
  /** Its tools are reached through the gateway, and are no tools of their own. */
  directTools: false;
  requestTimeoutMs?: number;
} & (McpHttpServer | McpProcessServer);

export interface McpHttpServer {
  url: string;
  headers?: Record<string, string>;
  /** The headers have all that the server wants of a sign-in. */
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
