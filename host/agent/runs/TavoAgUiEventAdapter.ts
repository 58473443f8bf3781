import {
  type AssistantMessage,
  type Event,
  EventType,
  type ReasoningMessage,
  type RunAgentInput,
} from "@ag-ui/core";
import {
  type TavoAgUiCustomEvent,
  TavoAgUiCustomEventName,
  type ToolApprovalInterrupt,
  type ToolCallResultMetadata,
  type ToolCallStartMetadata,
} from "../../../shared/runEvents.ts";
import type { BackendChatEvent } from "../contract/BackendChatEvent.ts";

type RunEvent<Type extends BackendChatEvent["type"]> = Extract<BackendChatEvent, { type: Type }>;

/** An event of the protocol without its timestamp, which `timed` adds. */
type Untimed = Event extends infer Each ? (Each extends Event ? Omit<Each, "timestamp"> : never) : never;

/** Translates a run's events in one response into the protocol's. Text and reasoning become separate messages. */
export class TavoAgUiEventAdapter {
  readonly #input: RunAgentInput;
  readonly #outputMessageId: string;
  #text: AssistantMessage | undefined;
  #textSegments = 0;
  #reasoning: ReasoningMessage | undefined;
  #reasoningSegments = 0;
  readonly #openToolCalls = new Map<string, RunEvent<"tool_start">>();
  readonly #generatedMessages: (AssistantMessage | ReasoningMessage)[] = [];

  constructor(input: RunAgentInput, outputMessageId: string) {
    this.#input = input;
    this.#outputMessageId = outputMessageId;
  }

  beginRun(): Event[] {
    const { threadId, runId } = this.#input;
    return timed({ type: EventType.RUN_STARTED, threadId, runId });
  }

  toProtocolEvents(event: BackendChatEvent): Event[] {
    switch (event.type) {
      case "text_delta":
        return this.#appendAssistantText(event.delta);
      case "reasoning_delta":
        return this.#appendReasoningText(event.delta);
      case "tool_start":
        return this.#startToolCall(event);
      case "tool_end":
        return this.#endToolCall(event);
      case "confirm_request":
        // A question to the user has no event of its own: it ends the response, with the events from
        // `finishWithInterrupt`.
        return [];
      case "done":
        return timed(...this.#closeSegments(), this.#runFinished({ type: "success" }));
      case "error":
        return timed(...this.#closeSegments(), { type: EventType.RUN_ERROR, message: event.message });
      default:
        return timed({ type: EventType.CUSTOM, ...customEvent(event) });
    }
  }

  /** The events that end the response while a tool call waits for the user's approval. */
  finishWithInterrupt(interrupt: ToolApprovalInterrupt): Event[] {
    const { messages, state = {} } = this.#input;
    const { toolCallId, metadata } = interrupt;
    return timed(
      ...this.#closeSegments(),
      // The protocol requires that all started tool calls are ended before the response ends, and that a call is
      // started before it is ended.
      ...this.openToolCalls.map(
        ({ callId }): Untimed => ({ type: EventType.TOOL_CALL_END, toolCallId: callId }),
      ),
      { type: EventType.TOOL_CALL_START, toolCallId, toolCallName: metadata.toolName },
      { type: EventType.TOOL_CALL_END, toolCallId },
      { type: EventType.MESSAGES_SNAPSHOT, messages: [...messages, ...this.#generatedMessages] },
      { type: EventType.STATE_SNAPSHOT, snapshot: state },
      this.#runFinished({ type: "interrupt", interrupts: [interrupt] }),
    );
  }

  get openToolCalls(): RunEvent<"tool_start">[] {
    return [...this.#openToolCalls.values()];
  }

  #appendAssistantText(delta: string): Event[] {
    if (this.#text) {
      this.#text.content += delta;
      return timed({ type: EventType.TEXT_MESSAGE_CONTENT, messageId: this.#text.id, delta });
    }
    const messageId = this.#nextMessageId();
    const closing = this.#closeReasoning();
    this.#text = this.#assistantMessage(messageId);
    this.#text.content += delta;
    return timed(
      ...closing,
      { type: EventType.TEXT_MESSAGE_START, messageId, role: "assistant" },
      { type: EventType.TEXT_MESSAGE_CONTENT, messageId, delta },
    );
  }

  #appendReasoningText(delta: string): Event[] {
    if (this.#reasoning) {
      this.#reasoning.content += delta;
      return timed({ type: EventType.REASONING_MESSAGE_CONTENT, messageId: this.#reasoning.id, delta });
    }
    const messageId = `${this.#outputMessageId}:reasoning:${++this.#reasoningSegments}`;
    const closing = this.#closeText();
    this.#reasoning = { id: messageId, role: "reasoning", content: delta };
    this.#generatedMessages.push(this.#reasoning);
    return timed(
      ...closing,
      { type: EventType.REASONING_START, messageId },
      { type: EventType.REASONING_MESSAGE_START, messageId, role: "reasoning" },
      { type: EventType.REASONING_MESSAGE_CONTENT, messageId, delta },
    );
  }

  #startToolCall(event: RunEvent<"tool_start">): Event[] {
    const { callId, name, input, startedAt, kind, agentName, parentAgentName, isResumed } = event;
    this.#openToolCalls.set(callId, event);
    // The client already knows the call's arguments and its place among the messages from the earlier response.
    if (isResumed) return timed({ type: EventType.TOOL_CALL_START, toolCallId: callId, toolCallName: name });
    const parent = this.#text ?? this.#assistantMessage(this.#outputMessageId);
    const text = JSON.stringify(input);
    const call = { id: callId, type: "function" as const, function: { name, arguments: text } };
    parent.toolCalls = [...(parent.toolCalls ?? []), call];
    const tavo: ToolCallStartMetadata = { input, startedAt, kind, agentName, parentAgentName };
    return timed(
      ...this.#closeSegments(),
      {
        type: EventType.TOOL_CALL_START,
        toolCallId: callId,
        toolCallName: name,
        parentMessageId: parent.id,
        rawEvent: { tavo },
      },
      { type: EventType.TOOL_CALL_ARGS, toolCallId: callId, delta: text },
    );
  }

  #endToolCall(event: RunEvent<"tool_end">): Event[] {
    const { callId, name, result, isError, fileEffects, pictures, noticeCard, endedAt, kind, agentName } =
      event;
    const tavo: ToolCallResultMetadata = {
      toolCallName: name,
      isError,
      fileEffects,
      pictures,
      noticeCard,
      endedAt,
      kind,
      agentName,
    };
    this.#openToolCalls.delete(callId);
    return timed(
      { type: EventType.TOOL_CALL_END, toolCallId: callId },
      {
        type: EventType.TOOL_CALL_RESULT,
        messageId: `${this.#outputMessageId}:tool:${callId}`,
        toolCallId: callId,
        content: result,
        role: "tool",
        rawEvent: { tavo },
      },
    );
  }

  /**
   * The assistant's message with this id. If tool calls come before the first text, the message is created for them,
   * and the text is added to the same message.
   */
  #assistantMessage(id: string): AssistantMessage {
    const known = this.#generatedMessages.find((message) => message.id === id);
    if (known?.role === "assistant") return known;
    const message: AssistantMessage = { id, role: "assistant", content: "" };
    this.#generatedMessages.push(message);
    return message;
  }

  #nextMessageId(): string {
    const segment = ++this.#textSegments;
    return segment === 1 ? this.#outputMessageId : `${this.#outputMessageId}:segment:${segment}`;
  }

  #closeSegments(): Untimed[] {
    return [...this.#closeReasoning(), ...this.#closeText()];
  }

  #closeText(): Untimed[] {
    const messageId = this.#text?.id;
    this.#text = undefined;
    return messageId === undefined ? [] : [{ type: EventType.TEXT_MESSAGE_END, messageId }];
  }

  #closeReasoning(): Untimed[] {
    const messageId = this.#reasoning?.id;
    this.#reasoning = undefined;
    if (messageId === undefined) return [];
    return [
      { type: EventType.REASONING_MESSAGE_END, messageId },
      { type: EventType.REASONING_END, messageId },
    ];
  }

  #runFinished(outcome: Extract<Event, { type: EventType.RUN_FINISHED }>["outcome"]): Untimed {
    const { threadId, runId } = this.#input;
    return { type: EventType.RUN_FINISHED, threadId, runId, outcome };
  }
}

function timed(...events: Untimed[]): Event[] {
  const timestamp = Date.now();
  return events.map((event) => ({ ...event, timestamp }));
}

function customEvent(
  event: RunEvent<
    | "usage"
    | "steer_message"
    | "subagent_runs"
    | "todo_changed"
    | "todo_cleared"
    | "model_retry"
    | "context_summary"
    | "memory_changed"
    | "channel_push_request"
    | "runtime_tool_request"
    | "termination"
  >,
): TavoAgUiCustomEvent {
  const names = TavoAgUiCustomEventName;
  switch (event.type) {
    case "usage": {
      const { inputTokens, outputTokens, cacheReadInputTokens, cacheCreationInputTokens } = event;
      const value = { inputTokens, outputTokens, cacheReadInputTokens, cacheCreationInputTokens };
      return { name: names.USAGE, value };
    }
    case "model_retry":
      return { name: names.MODEL_RETRY, value: {} };
    case "context_summary":
      return { name: names.CONTEXT_SUMMARY, value: { isRunning: event.isRunning } };
    case "steer_message": {
      const { text, userMessageId, failure } = event;
      return { name: names.STEER_MESSAGE, value: { text, userMessageId, failure } };
    }
    case "subagent_runs":
      return { name: names.SUBAGENT_RUNS, value: { callId: event.callId, runs: event.runs } };
    case "todo_changed":
      return { name: names.TODO_CHANGED, value: event.snapshot };
    case "todo_cleared":
      return { name: names.TODO_CLEARED, value: { conversationId: event.conversationId } };
    case "memory_changed":
      return { name: names.MEMORY_CHANGED, value: { workspacePath: event.workspacePath } };
    case "channel_push_request":
      return { name: names.CHANNEL_PUSH_REQUEST, value: event.bridgeRequest };
    case "runtime_tool_request":
      return { name: names.RUNTIME_TOOL_REQUEST, value: event.bridgeRequest };
    case "termination":
      return { name: names.RUN_TERMINATION, value: event.record };
  }
}
