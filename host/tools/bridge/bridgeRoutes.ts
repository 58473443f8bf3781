import type { FastifyInstance } from "fastify";
import { resolveChannelPush, resolveRuntimeTool } from "../../../shared/api/chat.ts";
import type { Done } from "../../../shared/api/route.ts";
import { ifText } from "../../../shared/looseValues.ts";
import { ApiFailure } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import type { ChannelPushBroker, RuntimeToolBroker } from "./FrontendRequestBroker.ts";

/** The routes to which the page posts its answers to the requests of tools. */
export function bridgeRoutes(runtimeTools: RuntimeToolBroker, channelPush: ChannelPushBroker) {
  return (api: FastifyInstance): void => {
    handle(api, resolveRuntimeTool, ({ requestId, data, ...answer }) => {
      const hasData = typeof data === "object" && data !== null;
      const result = { ...checked(answer), ...(hasData && { data: data as Record<string, unknown> }) };
      return acknowledge(runtimeTools.resolve(String(requestId), result), "Runtime tool");
    });
    handle(api, resolveChannelPush, ({ requestId, channelId, sessionKey, isUnconfirmed, ...answer }) => {
      const result = {
        ...checked(answer),
        isUnconfirmed: isUnconfirmed === true,
        channelId: ifText(channelId),
        sessionKey: ifText(sessionKey),
      };
      return acknowledge(channelPush.resolve(String(requestId), result), "Channel push");
    });
  };
}

function checked({ success, message }: { success?: unknown; message?: unknown }) {
  if (typeof success !== "boolean" || typeof message !== "string") {
    throw new ApiFailure("INVALID_PARAMS", "success(boolean) and message(string) are required");
  }
  return { success, message };
}

function acknowledge(wasPending: boolean, kind: string): Done {
  if (!wasPending) throw new ApiFailure("NOT_FOUND", `${kind} request not found or already resolved`, 404);
  return { ok: true };
}
