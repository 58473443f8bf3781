import { resolveChannelPush, type resolveRuntimeTool } from "../../../shared/api/chat.ts";
import type { BridgeRequest, ChannelPushRequest, RuntimeToolResult } from "../../../shared/runEvents.ts";
import { apiHeaders, getApiBase } from "../../shell/api/localApi.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { runSources } from "../runSources.ts";

const log = createLogger("channel-push");

type ResolveRoute = typeof resolveRuntimeTool | typeof resolveChannelPush;

/**
 * Does what a tool has asked of the page, and sends the host the result. Rejects only when the host does not take it.
 * Uses `fetch`, because `callRoute` would queue the result behind other calls while a run waits for it.
 */
export async function answerBridgeRequest<Request>(
  { method, path }: ResolveRoute,
  { requestId, request }: BridgeRequest<Request>,
  work: (request: Request) => Promise<RuntimeToolResult>,
): Promise<void> {
  const result = await work(request).catch((error: Error) => ({ success: false, message: error.message }));
  const { ok, status } = await fetch(
    getApiBase() + path.replace(":requestId", encodeURIComponent(requestId)),
    {
      method,
      headers: apiHeaders(),
      body: JSON.stringify(result),
    },
  );
  if (!ok) throw new Error(`Runtime tool bridge resolve failed: HTTP ${status}`);
}

export function answerChannelPush(bridgeRequest: BridgeRequest<ChannelPushRequest>): void {
  answerBridgeRequest(resolveChannelPush, bridgeRequest, runSources().pushToChannel).catch((error) =>
    log.error("Failed to handle bridge request:", error),
  );
}
