import { ToolOutput, toolOutputFolder } from "../../tools/toolOutput.ts";
import type { ExtensionApi, ExtensionFactory } from "../ExtensionApi.ts";
import {
  MCP_REGISTER_EVENT,
  MCP_STATUS_EVENT,
  type McpRegistrationRequest,
  type McpStatusReport,
} from "./adapterEvents.ts";
import type { McpTarget } from "./McpConnection.ts";
import type { McpConnectionPool } from "./McpConnectionPool.ts";
import { McpGateway } from "./McpGateway.ts";

/** Gives a session the tool `mcp`, for the servers that other extensions register over its event bus. */
export function createMcpAdapter(pool: McpConnectionPool): ExtensionFactory {
  return {
    name: "mcp-adapter",
    factory(api) {
      const servers = new Map<string, McpTarget>();
      const output = new ToolOutput(toolOutputFolder(api.session.file));
      api.registerTool(new McpGateway({ pool, servers, output }));
      api.events.on(MCP_REGISTER_EVENT, (value) => {
        const request = value as McpRegistrationRequest;
        request.result = register(servers, request, api.session.cwd);
      });
      reportStatus(api, pool, servers);
    },
  };
}

/** Does not connect yet: a server that cannot be reached must fail the calls to it, not the creation of the session. */
function register(
  servers: Map<string, McpTarget>,
  { name, definition }: McpRegistrationRequest,
  cwd: string,
): NonNullable<McpRegistrationRequest["result"]> {
  if (servers.has(name)) return { ok: false, error: new Error(`MCP server ${name} is registered already`) };
  servers.set(name, { name, definition, cwd });
  return { ok: true, registration: { dispose: () => void servers.delete(name) } };
}

function reportStatus(api: ExtensionApi, pool: McpConnectionPool, servers: Map<string, McpTarget>): void {
  let reported = "";
  const report = () => {
    const states = [...servers].map(([name, target]) => ({ name, ...pool.stateOf(target), disabled: false }));
    const text = JSON.stringify(states);
    // `pool.changed` also fires for the servers of other sessions. Then there is nothing new to report here.
    if (text === reported) return;
    reported = text;
    api.events.emit(MCP_STATUS_EVENT, { version: 1, servers: states } satisfies McpStatusReport);
  };
  // A server may still be connected from an earlier turn, so the state is reported at the start, too.
  api.on("turn_start", report);
  api.on("session_shutdown", pool.changed.on(report));
}
