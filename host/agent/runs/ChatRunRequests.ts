import type { ServerResponse } from "node:http";
import type { RunAgentInput } from "@ag-ui/core";
import { RunAgentInputSchema } from "@ag-ui/core/schemas";
import { CONVERSATION_TITLE_EVENT, type ConversationTitleEvent } from "../../../shared/api/conversations.ts";
import { ApiFailure, messageOf } from "../../api/ApiFailure.ts";
import type { RealtimeEventService } from "../../api/RealtimeEventService.ts";
import type { ConversationJournalService } from "../../conversations/journal/ConversationJournalService.ts";
import { log } from "../../log.ts";
import { type BackendChatEvent, identityOf } from "../contract/BackendChatEvent.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";
import { AgUiHttpEventSink } from "./AgUiHttpEventSink.ts";
import { AgUiRunRequestMapper } from "./AgUiRunRequestMapper.ts";
import type { AgUiRunSessionRegistry } from "./AgUiRunSessionRegistry.ts";
import type { AgUiSuspendedRun } from "./AgUiSuspendedRun.ts";
import type { BackendChatRunner } from "./BackendChatRunner.ts";
import { explainRunFailure } from "./explainRunFailure.ts";
import { RunTerminationRecorder } from "./RunTerminationRecorder.ts";

interface ChatRunRequestsOptions {
  registry: AgUiRunSessionRegistry;
  runner: BackendChatRunner;
  journal: ConversationJournalService;
  events: RealtimeEventService;
}

interface ChatRunRequest {
  input: RunAgentInput;
  request: BackendChatRequest;
}

/** Serves run requests. Each one starts a run, or brings the user's decision for a run that waits for it. */
export class ChatRunRequests {
  readonly #options: ChatRunRequestsOptions;
  readonly #mapper = new AgUiRunRequestMapper();

  constructor(options: ChatRunRequestsOptions) {
    this.#options = options;
  }

  /** Checks a request before its event stream begins, as long as it can still be refused with an HTTP status. */
  read(body: unknown): ChatRunRequest {
    const { data: input, error } = RunAgentInputSchema.safeParse(body);
    if (!input) throw new ApiFailure("INVALID_AG_UI_INPUT", error.message);
    try {
      return { input, request: this.#mapper.map(input) };
    } catch (failure) {
      throw new ApiFailure("INVALID_PARAMS", messageOf(failure));
    }
  }

  /** Answers with an event stream. From here on, every failure is sent as an event. */
  async serve(
    { input, request }: ChatRunRequest,
    response: ServerResponse,
    accept: string | undefined,
  ): Promise<void> {
    const { registry } = this.#options;
    const { messageId } = request;
    const outputMessageId = input.resume?.length ? `${messageId}:resume:${input.runId}` : messageId;
    const sink = new AgUiHttpEventSink(input, outputMessageId, response, accept);
    try {
      if (input.resume?.length) {
        const run = registry.resume(input, sink);
        sink.onReaderGone(() => run.abort());
        return;
      }
      const run = await registry.create(input, sink);
      sink.begin();
      sink.onReaderGone(() => run.abort());
      await this.#run(run, request);
    } catch (error) {
      sink.begin();
      sink.emit({ ...identityOf(request), type: "error", message: explainRunFailure(error).message });
      sink.close();
    }
  }

  async #run(run: AgUiSuspendedRun, request: BackendChatRequest): Promise<void> {
    const { registry, runner, journal, events } = this.#options;
    const { conversationId, autoTitlePending } = request;
    const emit = (event: BackendChatEvent) => run.emit(event);
    try {
      await runner.runBackendChat(request, emit, run.signal);
    } catch (error) {
      if (!run.isEnding) {
        log("agent", "A run failed:", error);
        const identity = identityOf(request);
        emit({ ...identity, type: "termination", record: new RunTerminationRecorder().fromError(error) });
        emit({ ...identity, type: "error", message: explainRunFailure(error).message });
      }
    }
    if (autoTitlePending) {
      // Tell the page that the agent will give no title any more. The page waits for this before it uses its own.
      events.publish(CONVERSATION_TITLE_EVENT, {
        conversationId,
        title: null,
      } satisfies ConversationTitleEvent);
    }
    registry.end(run);
    journal.releaseIdle(conversationId).catch((error) => {
      log("conversation-journal", "Idle maintenance failed", error);
    });
  }
}
