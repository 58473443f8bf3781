import { mkdir } from "node:fs/promises";
import { Client } from "@modelcontextprotocol/client";
import { StdioClientTransport } from "@modelcontextprotocol/client/stdio";
import { reachesNothing } from "../../../runtime/loop/Reach.ts";
import type { Tool } from "../../../runtime/loop/Tool.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import { type EmitBackendChatEvent, identityOf } from "../../agent/contract/BackendChatEvent.ts";
import type { BackendChatRequest } from "../../agent/contract/BackendChatRequest.ts";
import {
  BackendToolResultAdapter,
  DISPLAY_LIMIT,
  MODEL_LIMIT,
} from "../../agent/tools/BackendToolResultAdapter.ts";
import type { BackendToolContext } from "../../agent/tools/BackendToolSpec.ts";
import { createRuntimeAgentTool } from "../../agent/tools/runtimeTools.ts";
import type { ToolBundle } from "../../agent/tools/ToolBundle.ts";
import { messageOf } from "../../api/ApiFailure.ts";
import { log } from "../../log.ts";
import type { RuntimesDomain } from "../../runtimes/createRuntimes.ts";
import { BrowserActionAdapter, type BrowserActionResult } from "./BrowserActionAdapter.ts";
import {
  BROWSER_ACTION_DESCRIPTION,
  BROWSER_ACTION_SCHEMA,
  BROWSER_ACTION_TOOL,
} from "./browserActionTool.ts";
import { fitOutcomes } from "./fitOutcomes.ts";
import type { BrowserRelay } from "./outside/BrowserRelay.ts";
import { OutsideAutomation } from "./outside/OutsideAutomation.ts";
import type { BrowserMode, TavoBrowserRuntime } from "./TavoBrowserRuntime.ts";

export interface BrowserToolContext {
  runtime: TavoBrowserRuntime;
  relay: BrowserRelay;
  getPreinstallEnv: RuntimesDomain["getPreinstallEnv"];
  getConversationOutputDir: (conversationId: string) => string;
  formerFiles: string;
}

/**
 * Makes the browser tool for one run of the agent. Where the run works through the outside program `agent-browser`,
 * `cleanup` ends the connection to it.
 */
export function createTavoBrowserTool(context: BrowserToolContext, run: BackendToolContext): ToolBundle {
  const { runtime, relay } = context;
  const { request, emit } = run;
  const actions = new BrowserActionAdapter(run, context.formerFiles);
  const { conversationId } = request;
  const client = new Client({ name: "tavoagent-runtime", version: "1.0.0" });
  let isOver = false;
  let mode: BrowserMode = { embeddedMode: false };
  let outside = new OutsideAutomation(client, relay);

  async function connect(): Promise<void> {
    mode = await runtime.decideMode();
    const { outsideProgram, embeddedMode } = mode;
    if (!outsideProgram) return;
    if (embeddedMode) outside = new OutsideAutomation(client, relay, conversationId);
    const outputs = context.getConversationOutputDir(conversationId);
    const [hostEnvironment] = await Promise.all([
      context.getPreinstallEnv(),
      mkdir(outputs, { recursive: true }).catch(() => {}),
    ]);
    if (isOver) return;
    const { command, args } = outsideProgram;
    const env = { ...hostEnvironment, TAVO_TOOL_RESULTS_DIR: outputs, ...outsideProgram.env };
    await client.connect(
      new StdioClientTransport({ command, args, env: env as Record<string, string>, stderr: "ignore" }),
    );
  }

  function report(error: unknown): void {
    log("Tavo Browser", "The automation program could not be connected:", error);
    const call = { ...identityOf(request), callId: "browser-connect", name: BROWSER_ACTION_TOOL };
    const now = Date.now();
    const result = `Error: 内置浏览器启动失败：${messageOf(error)}`;
    emit({ ...call, type: "tool_start", input: {}, startedAt: now });
    emit({ ...call, type: "tool_end", result, isError: true, endedAt: now });
  }

  const connected = connect().then(
    () => true,
    (error) => {
      if (!isOver) report(error);
      return false;
    },
  );
  const invoke = (input: Record<string, unknown>, signal: AbortSignal) =>
    runtime.invokeBrowserAction({ conversationId, mode, actions, outside }, input, signal);
  return {
    tools: [browserActionTool(invoke, request, emit)],
    connected,
    async cleanup() {
      isOver = true;
      mode.tab?.end();
      await client.close().catch(() => {});
    },
  };
}

/** Emits the events of its calls itself, since it does not run in `BackendToolExecutionLifecycle` as other tools do. */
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
    // Declares no files, because each action checks for protected files by itself: so the other actions of a batch are
    // still carried out.
    reach: reachesNothing,
    async execute(rawInput, { toolCallId, signal }) {
      const input = recordOf(rawInput);
      const callId = toolCallId || `browser-${Date.now()}`;
      const call = { ...identityOf(request), callId, name: BROWSER_ACTION_TOOL };
      const end = (result: string, isError: boolean) =>
        emit({ ...call, type: "tool_end", result, isError, endedAt: Date.now() });
      emit({ ...call, type: "tool_start", input, startedAt: Date.now() });
      try {
        const result = await invoke(input, signal);
        const { modelOutput } = results.adapt(fitOutcomes(result, MODEL_LIMIT));
        const { displayText } = results.adapt(fitOutcomes(result, DISPLAY_LIMIT));
        end(JSON.stringify({ content: [{ type: "text", text: displayText }] }, null, 2), false);
        return modelOutput;
      } catch (error) {
        end(`Error: ${messageOf(error)}`, true);
        throw error;
      }
    },
  });
}
