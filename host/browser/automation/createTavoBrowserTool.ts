import { mkdir } from "node:fs/promises";
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import type { Tool } from "../../../runtime/loop/Tool.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { type EmitBackendChatEvent, identityOf } from "../../agent/runs/BackendChatEvent.ts";
import type { BackendChatRequest } from "../../agent/runs/BackendChatRequest.ts";
import { BackendToolResultAdapter } from "../../agent/tools/BackendToolResultAdapter.ts";
import { createRuntimeAgentTool } from "../../agent/tools/runtimeTools.ts";
import type { ToolBundle } from "../../agent/tools/ToolBundle.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { log } from "../../log.ts";
import type { RuntimesDomain } from "../../runtimes/createRuntimes.ts";
import type { BrowserActionResult } from "./BrowserActionAdapter.ts";
import {
  BROWSER_ACTION_DESCRIPTION,
  BROWSER_ACTION_SCHEMA,
  BROWSER_ACTION_TOOL,
} from "./browserActionTool.ts";
import { OutsideAutomation } from "./outside/OutsideAutomation.ts";
import type { TavoBrowserRuntime } from "./TavoBrowserRuntime.ts";

export interface BrowserToolContext {
  runtime: TavoBrowserRuntime;
  getPreinstallEnv: RuntimesDomain["getPreinstallEnv"];
  getConversationOutputDir: (conversationId: string) => string;
}

const NO_TOOL: ToolBundle = { tools: [], cleanup: async () => {} };

/** Made for one run, at whose end the outside program ends too. */
export async function createTavoBrowserTool(
  context: BrowserToolContext,
  request: BackendChatRequest,
  emit: EmitBackendChatEvent,
): Promise<ToolBundle> {
  const config = await context.runtime.getMcpConfig();
  if (!config) return NO_TOOL;
  const client = new Client({ name: "tavoagent-runtime", version: "1.0.0" });
  const close = () => client.close().catch(() => {});
  try {
    const outputs = context.getConversationOutputDir(request.conversationId);
    const [hostEnvironment] = await Promise.all([
      context.getPreinstallEnv(),
      mkdir(outputs, { recursive: true }).catch(() => {}),
    ]);
    const { command, args } = config;
    const env = { ...hostEnvironment, TAVO_TOOL_RESULTS_DIR: outputs, ...config.env } as Record<
      string,
      string
    >;
    await client.connect(new StdioClientTransport({ command, args, env, stderr: "ignore" }));
  } catch (error) {
    log("Tavo Browser", "The automation program could not be connected:", error);
    await close();
    const call = { ...identityOf(request), callId: "browser-connect", name: BROWSER_ACTION_TOOL };
    const now = Date.now();
    const result = `Error: 内置浏览器启动失败：${messageOf(error)}`;
    emit({ ...call, type: "tool_start", input: {}, startedAt: now });
    emit({ ...call, type: "tool_end", result, isError: true, endedAt: now });
    return NO_TOOL;
  }
  const outside = new OutsideAutomation(client, config.embeddedMode ? request.conversationId : undefined);
  const invoke = (input: Record<string, unknown>, signal: AbortSignal) =>
    context.runtime.invokeBrowserAction(outside, input, request.conversationId, signal, config);
  return { tools: [browserActionTool(invoke, request, emit)], cleanup: close };
}

/** It announces its calls itself. */
function browserActionTool(
  invoke: (input: Record<string, unknown>, signal: AbortSignal) => Promise<BrowserActionResult>,
  request: BackendChatRequest,
  emit: EmitBackendChatEvent,
): Tool {
  const results = new BackendToolResultAdapter();
  return createRuntimeAgentTool({
    name: BROWSER_ACTION_TOOL,
    description: BROWSER_ACTION_DESCRIPTION,
    parameters: BROWSER_ACTION_SCHEMA,
    async execute(rawInput, { toolCallId, signal }) {
      const input = isRecord(rawInput) ? rawInput : {};
      const callId = toolCallId || `browser-${Date.now()}`;
      const call = { ...identityOf(request), callId, name: BROWSER_ACTION_TOOL };
      const end = (result: string, isError: boolean) =>
        emit({ ...call, type: "tool_end", result, isError, endedAt: Date.now() });
      emit({ ...call, type: "tool_start", input, startedAt: Date.now() });
      try {
        // A page can be of any length.
        const { modelOutput, displayText } = results.adapt(await invoke(input, signal));
        end(JSON.stringify({ content: [{ type: "text", text: displayText }] }, null, 2), false);
        return modelOutput;
      } catch (error) {
        end(`Error: ${messageOf(error)}`, true);
        throw error;
      }
    },
  });
}
