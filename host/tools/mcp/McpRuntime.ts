/*
 * Gives each agent session the extensions and the prompt text it needs to use the user's MCP
 * servers, and runs connection tests outside sessions. One connection pool serves sessions and
 * tests alike until `stop` closes it. For a session, a catalogue is built from the request's
 * servers; the prompt lists its names, and the bridge extension registers the same names with the
 * adapter through events once the session starts. Status reports then flow through the status
 * bridge, which is attached after registration and detached at shutdown.
 */
import { homedir } from "node:os";
import type { ExtensionFactory } from "../../../runtime/extensions/ExtensionApi.ts";
import {
  MCP_REGISTER_EVENT,
  type McpRegistration,
  type McpRegistrationRequest,
} from "../../../runtime/extensions/mcp/adapterEvents.ts";
import { createMcpAdapter } from "../../../runtime/extensions/mcp/createMcpAdapter.ts";
import { type FindProgram, McpConnectionPool } from "../../../runtime/extensions/mcp/McpConnectionPool.ts";
import type { McpProbeResult, McpServerConfig } from "../../../shared/mcp.ts";
import type { SessionAddition } from "../../agent/sessions/SessionAddition.ts";
import type { BackendToolContext } from "../../agent/tools/BackendToolSpec.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { McpRuntimeCatalog, toDefinition } from "./McpRuntimeCatalog.ts";
import type { McpRuntimeStatusBridge } from "./McpRuntimeStatusBridge.ts";

const PROBE_CLIENT = { name: "tavo-mcp-probe", version: "1.0.0" };

interface McpRuntimeOptions {
  statusBridge: McpRuntimeStatusBridge;
  version: string;
  fetch: typeof fetch;
  findProgram: FindProgram;
}

/** Connects the agent's sessions to the user's MCP servers, and tests these servers. */
export class McpRuntime {
  readonly #pool: McpConnectionPool;
  readonly #statusBridge: McpRuntimeStatusBridge;

  constructor({ statusBridge, version, fetch, findProgram }: McpRuntimeOptions) {
    this.#pool = new McpConnectionPool({ clientInfo: { name: "TavoAgent", version }, fetch, findProgram });
    this.#statusBridge = statusBridge;
  }

  sessionAddition({ request }: BackendToolContext): SessionAddition {
    const catalog = new McpRuntimeCatalog(request.mcpServers);
    // The parent and its subagents share the catalogue and the pool, but each call creates new
    // extensions, so each session keeps its own list of registrations.
    const addition = (statusBridge?: McpRuntimeStatusBridge) => ({
      extensions: [
        createMcpAdapter(this.#pool),
        createTavoMcpAdapterRuntimeExtension(catalog, request.conversationId, statusBridge),
      ],
      prompt: [mcpAdapterPrompt(catalog)],
    });
    // Subagents report no status: when one ended, it would delete the status of the whole conversation.
    return { ...addition(this.#statusBridge), forChild: () => addition() };
  }

  /** Tests a server: starts it as a run would, lists its tools and ends it. */
  async probe(config: Partial<McpServerConfig>): Promise<McpProbeResult> {
    try {
      const { name = "", command, url } = config;
      // If there is also a URL, runs use that and never the command, so testing the command would say nothing.
      if (!command || url) throw new Error("仅支持标准输入输出类型的 MCP 连接测试");
      // Uses the same conversion as real runs, so `${NAME}` and a leading "~/" are filled in for
      // the test too.
      const { server } = toDefinition({ ...config, name }, name);
      const tools = await this.#pool.probe({ name, definition: server, cwd: homedir() }, PROBE_CLIENT);
      return {
        success: true,
        tools: tools.map(({ name, description }) => ({ name, ...(description && { description }) })),
      };
    } catch (error) {
      // Every failure in the test, including the refusal above, becomes a result with a message,
      // so callers need not catch it.
      return { success: false, tools: [], error: messageOf(error) };
    }
  }

  stop(): Promise<void> {
    return this.#pool.close();
  }
}

/** Registers the run's MCP servers with the adapter when the session starts, and removes them when it ends. */
function createTavoMcpAdapterRuntimeExtension(
  catalog: McpRuntimeCatalog,
  conversationId: string,
  statusBridge: McpRuntimeStatusBridge | undefined,
): ExtensionFactory {
  const registrations: McpRegistration[] = [];
  // `splice(0)` empties the list before anything is disposed, so a second call cannot dispose the
  // same registration again. The async wrapper turns a thrown error into a rejection, and
  // `allSettled` then lets the others finish.
  const disposeAll = () => Promise.allSettled(registrations.splice(0).map(async (each) => each.dispose()));
  return {
    name: "tavo-mcp-runtime-bridge",
    hidden: true,
    factory({ on, events }) {
      on("session_start", async () => {
        // Registrations left from an earlier start must go first, because the adapter would refuse
        // a name that is registered twice.
        await disposeAll();
        const definitions = catalog.definitions();
        for (const { runtimeName, server } of definitions) {
          const request: McpRegistrationRequest = { version: 1, name: runtimeName, definition: server };
          events.emit(MCP_REGISTER_EVENT, request);
          // The adapter answers by setting `result` on the request object while `emit` runs. If it
          // is still unset here, nobody has handled the event.
          if (!request.result) throw new Error("MCP runtime adapter is unavailable");
          // Servers registered before this one stay in the list, so the next start or the shutdown
          // still disposes them.
          if (!request.result.ok) throw request.result.error;
          registrations.push(request.result.registration);
        }
        statusBridge?.attach(conversationId, events, definitions);
      });
      on("session_shutdown", () => {
        statusBridge?.detach(conversationId);
        // Nothing waits for this, which cannot cause an unhandled rejection, because `allSettled`
        // does not reject.
        void disposeAll();
      });
    },
  };
}

function mcpAdapterPrompt(catalog: McpRuntimeCatalog): string {
  return [
    "## MCP 扩展",
    "以下外部 MCP 通过 `mcp` 网关调用：",
    ...catalog.promptLines(),
    "",
    "首次使用某个服务器前，先调用 `mcp` 并把 `connect` 设为它的名称（括号前的部分），再搜索、查看或调用它的工具。服务器尚未连接时搜索不到工具，并不表示它不可用。",
  ].join("\n");
}
