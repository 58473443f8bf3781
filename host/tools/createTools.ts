import type { Views } from "../../desktop/views/View.ts";
import type { FindProgram } from "../../runtime/extensions/mcp/McpConnectionPool.ts";
import { MCP_STATUS_CHANGED } from "../../shared/mcp.ts";
import { once } from "../../shared/once.ts";
import type { SessionAdditionProvider } from "../agent/sessions/SessionAddition.ts";
import type { BackendToolProviderEntry } from "../agent/tools/BackendToolSpec.ts";
import type { HostDomain } from "../api/HostDomain.ts";
import { bridgeRoutes } from "./bridge/bridgeRoutes.ts";
import { ChannelPushBroker, RuntimeToolBroker } from "./bridge/FrontendRequestBroker.ts";
import type { GeneralToolServices } from "./createGeneralTools.ts";
import type { McpRuntime } from "./mcp/McpRuntime.ts";
import { McpRuntimeStatusBridge } from "./mcp/McpRuntimeStatusBridge.ts";
import { widgetCaptureRoutes } from "./widget/widgetCaptureRoutes.ts";

interface ToolsContext extends Omit<GeneralToolServices, "runtimeTools" | "channelPush"> {
  /** The program's version, which is reported to MCP servers. */
  version: string;
  /** Finds the programs that the user's MCP servers are started with. */
  findProgram: FindProgram;
  /** Gives access to hidden pages, on which widgets are drawn to take pictures of them. */
  views: () => Promise<Views>;
}

export interface Tools extends HostDomain {
  general: BackendToolProviderEntry;
  /** Gives a run's session the user's MCP servers. */
  mcpServers: SessionAdditionProvider;
}

/** The agent's general tools and the user's MCP servers. Their code is read when a run first needs it. */
export function createTools(context: ToolsContext): Tools {
  const runtimeTools = new RuntimeToolBroker();
  const channelPush = new ChannelPushBroker();
  const statusBridge = new McpRuntimeStatusBridge((snapshot) =>
    context.events.publish(MCP_STATUS_CHANGED, snapshot),
  );
  let startedMcp: McpRuntime | undefined;
  const mcp = once(async () => {
    const { McpRuntime } = await import("./mcp/McpRuntime.ts");
    startedMcp = new McpRuntime({ ...context, statusBridge });
    return startedMcp;
  });
  const generalTools = once(async () => {
    const { createGeneralTools } = await import("./createGeneralTools.ts");
    return createGeneralTools({ ...context, runtimeTools, channelPush });
  });
  return {
    general: { group: "general", provider: async (run) => (await generalTools())(run) },
    // MCP servers work with the user's own accounts: strangers' runs get none.
    mcpServers: async (run) =>
      run.rights.hearsMemory && run.request.mcpServers?.length
        ? (await mcp()).sessionAddition(run)
        : undefined,
    routes: (api) => {
      bridgeRoutes(runtimeTools, channelPush)(api);
      widgetCaptureRoutes(context.hasDesktop ? context.views : undefined)(api);
    },
    commands: {
      mcp_probe: async ({ config }) => (await mcp()).probe(Object(config)),
      mcp_status: () => statusBridge.getSnapshot(),
    },
    stop: () => startedMcp?.stop(),
  };
}
