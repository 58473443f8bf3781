import { resolveRuntimeTool } from "../../../shared/api/chat.ts";
import type { BridgeRequest, RuntimeToolRequest, RuntimeToolResult } from "../../../shared/runEvents.ts";
import { answerBridgeRequest } from "../../run/stream/bridgeAnswers.ts";
import { inspectRuntimeHealth } from "./inspectRuntimeHealth.ts";
import { manageMcpServer } from "./manageMcpServer.ts";

/** Carries out the agent's tool calls that only the page can handle: MCP servers and the account are kept here. */
export function handleRuntimeToolBridgeRequest(
  bridgeRequest: BridgeRequest<RuntimeToolRequest>,
): Promise<void> {
  return answerBridgeRequest(resolveRuntimeTool, bridgeRequest, execute);
}

async function execute(request: RuntimeToolRequest): Promise<RuntimeToolResult> {
  if (request.kind === "mcp_server") return manageMcpServer(request);
  return { success: true, message: "前端运行时正常。", data: await inspectRuntimeHealth() };
}
