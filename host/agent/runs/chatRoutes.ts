import type { FastifyInstance } from "fastify";
import { startChatRun, steerChatRun } from "../../../shared/api/chat.ts";
import type { ContentBlock } from "../../../shared/conversation.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import type { RunOrigin } from "../../../shared/RunOrigin.ts";
import { ApiFailure, failingAs } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import type { BackendChatRunner } from "./BackendChatRunner.ts";
import type { ChatRunRequests } from "./ChatRunRequests.ts";

type Load = () => Promise<{ requests: ChatRunRequests; runner: BackendChatRunner }>;

export function chatRoutes(load: Load) {
  return (api: FastifyInstance): void => {
    api.post(startChatRun.path, async (request, reply) => {
      const { requests } = await load();
      const run = requests.read(request.body);
      reply.hijack();
      await requests.serve(run, reply.raw, request.headers.accept);
    });

    handle(api, steerChatRun, async ({ conversationId, content, messageId, origin }) => {
      const message = typeof content === "string" ? content.trim() : content;
      if (typeof conversationId !== "string" || !conversationId || !message || !isContent(message)) {
        throw new ApiFailure("INVALID_PARAMS", "conversationId 与 content 必填");
      }
      const { runner } = await load();
      const isTaken = await failingAs(
        "STEER_FAILED",
        () =>
          runner.steerRuntimeSession(
            conversationId,
            message,
            typeof messageId === "string" ? messageId : undefined,
            isRecord(origin) ? (origin as RunOrigin) : undefined,
          ),
        400,
      );
      if (!isTaken) {
        throw new ApiFailure("NO_ACTIVE_SESSION", "当前会话没有运行中的任务，无法打断", 409);
      }
      return { ok: true as const };
    });
  };
}

function isContent(value: unknown): value is string | ContentBlock[] {
  return typeof value === "string" || Array.isArray(value);
}
