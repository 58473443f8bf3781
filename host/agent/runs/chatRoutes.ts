import { RunAgentInputSchema } from "@ag-ui/core/schemas";
import type { FastifyInstance } from "fastify";
import { startChatRun, steerChatRun } from "../../../shared/api/chat.ts";
import type { ContentBlock } from "../../../shared/conversation.ts";
import { ApiFailure, failingAs } from "../../api/ApiFailure.ts";
import { handle } from "../../api/handle.ts";
import { AgUiHttpEventSink } from "./AgUiHttpEventSink.ts";
import { AgUiRunRequestMapper } from "./AgUiRunRequestMapper.ts";
import type { BackendChatRunner } from "./BackendChatRunner.ts";
import type { ChatRuns } from "./ChatRuns.ts";

export function chatRoutes(runs: ChatRuns, runner: BackendChatRunner) {
  const mapper = new AgUiRunRequestMapper();
  return (api: FastifyInstance): void => {
    api.post(startChatRun.path, async (request, reply) => {
      const { data: input, error } = RunAgentInputSchema.safeParse(request.body);
      if (!input) throw new ApiFailure("INVALID_AG_UI_INPUT", error.message);
      const chatRequest = await failingAs("INVALID_PARAMS", () => mapper.map(input), 400);
      const { messageId } = chatRequest;
      const outputMessageId = input.resume?.length ? `${messageId}:resume:${input.runId}` : messageId;
      reply.hijack();
      const sink = new AgUiHttpEventSink(input, outputMessageId, reply.raw, request.headers.accept);
      await runs.serve(input, chatRequest, sink);
    });

    handle(api, steerChatRun, async ({ conversationId, content }) => {
      const message = typeof content === "string" ? content.trim() : content;
      if (typeof conversationId !== "string" || !conversationId || !message || !isContent(message)) {
        throw new ApiFailure("INVALID_PARAMS", "conversationId 与 content 必填");
      }
      const isTaken = await failingAs(
        "STEER_FAILED",
        () => runner.steerRuntimeSession(conversationId, message),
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
