import { type Event, EventType, type ToolCallResultEvent, type ToolCallStartEvent } from "@ag-ui/core";
import { vendorFailure } from "../../../runtime/models/streaming/vendorFailure.ts";
import type { ChatAssistantMessage } from "../../../shared/conversation.ts";
import type { FailureReport } from "../../../shared/failures/Failure.ts";
import { generateId } from "../../../shared/generateId.ts";
import type { RunTerminationRecord } from "../../../shared/run.ts";
import {
  type TavoAgUiCustomEvent,
  TavoAgUiCustomEventName,
  type ToolCallResultMetadata,
  type ToolCallStartMetadata,
} from "../../../shared/runEvents.ts";
import { useChatStore } from "../../conversations/chat/chatStore.ts";
import { showsSomething } from "../../conversations/messages/loadedMessages.ts";
import { snapshotToolFileEffects } from "../../conversations/outputs/outputSnapshots.ts";
import { useTodoProjectionStore } from "../../conversations/todos/todoProjectionStore.ts";
import { failureInWords } from "../../shell/i18n/failureInWords.ts";
import { getI18n } from "../../shell/i18n/language.ts";
import { createLogger } from "../../shell/logging/logger.ts";
import { announceMemoryChange, runtimeToolRequested, toolCallSucceeded } from "../pageEvents.ts";
import { type AnswerDelay, setAnswerDelay } from "./answerDelays.ts";
import { answerChannelPush } from "./bridgeAnswers.ts";
import { ConnectionLostError } from "./ConnectionLostError.ts";
import { showSteeredMessage } from "./steeringEcho.ts";

const log = createLogger("backend-chat");

/** Writes what a run says and does into its conversation in the chat store. */
export class AnswerWriter {
  readonly #conversationId: string;
  readonly #workspacePath: string;
  readonly #toolInputs = new Map<string, unknown>();
  /**
   * The message that the answer is written into. Once the model has read a message that the user sent meanwhile, a new
   * one begins.
   */
  #message: ChatAssistantMessage;
  /**
   * The finished messages of the answer. They are kept here because the store may have unloaded the conversation before
   * the run's caller gets them.
   */
  readonly answers: ChatAssistantMessage[] = [];
  /** The model's reasoning that has not been stored with the message yet. */
  #thinking = "";
  #endsInText = false;
  #hasEnded = false;
  #termination: RunTerminationRecord | undefined;
  #failure: string | undefined;
  #isKeyRefused = false;

  constructor(conversationId: string, message: ChatAssistantMessage, workspacePath: string) {
    this.#conversationId = conversationId;
    this.#message = message;
    this.#workspacePath = workspacePath;
  }

  apply(event: Event): void {
    const { setAgentStatus, appendTimelineText, keepNewTurn } = useChatStore.getState();
    setAnswerDelay(this.#message.id, delayOf(event));
    switch (event.type) {
      case EventType.RUN_STARTED:
        setAgentStatus("streaming");
        break;
      case EventType.TEXT_MESSAGE_CONTENT:
        setAgentStatus("streaming");
        if (event.delta.trim()) keepNewTurn(this.#conversationId);
        appendTimelineText(this.#conversationId, this.#message.id, event.delta, "text");
        this.#endsInText = true;
        break;
      case EventType.REASONING_MESSAGE_CONTENT:
        setAgentStatus("thinking");
        appendTimelineText(this.#conversationId, this.#message.id, event.delta, "thinking");
        this.#thinking += event.delta;
        this.#endsInText = false;
        break;
      case EventType.REASONING_MESSAGE_END:
        this.#commitThinking();
        break;
      case EventType.TOOL_CALL_START:
        this.#startTool(event);
        break;
      case EventType.TOOL_CALL_RESULT:
        this.#endTool(event);
        break;
      case EventType.CUSTOM:
        this.#applyCustom(event as unknown as TavoAgUiCustomEvent);
        break;
      case EventType.RUN_FINISHED:
        if (event.outcome?.type !== "interrupt") this.finish();
        break;
      case EventType.RUN_ERROR:
        this.#end(reportedTermination(event.message, this.#termination));
        break;
    }
  }

  finish(): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    const { finalizeTimelineText, finishStreaming, keepNewTurn } = useChatStore.getState();
    keepNewTurn(this.#conversationId);
    this.#commitThinking();
    finalizeTimelineText(this.#conversationId, this.#message.id);
    finishStreaming(this.#conversationId, this.#message.id);
    this.keepAnswer();
  }

  /** The error that the answer shows. */
  get failure(): string | undefined {
    return this.#failure;
  }

  get isKeyRefused(): boolean {
    return this.#isKeyRefused;
  }

  /** Ends the answer with an error that arose in this page. The user reads its message as it is. */
  fail(error: unknown): void {
    const text = error instanceof Error ? error.message : String(error);
    const reason = error instanceof ConnectionLostError ? "network_error" : "error";
    this.#end({ reason, source: "runtime", detail: text, explanation: text, at: Date.now() });
  }

  /**
   * Ends the answer with an error. If it was to replace earlier messages and has said nothing, those come back instead.
   */
  #end(termination: FailedTermination): void {
    if (this.#hasEnded) return;
    const { appendTimelineText, setMessageTermination, setConversationStatus, takeBackNewTurn } =
      useChatStore.getState();
    takeBackNewTurn(this.#conversationId);
    const text = termination.explanation;
    this.#failure = text;
    this.#isKeyRefused = termination.failure?.code === "models.invalidKey";
    setMessageTermination(this.#conversationId, this.#message.id, termination);
    appendTimelineText(this.#conversationId, this.#message.id, this.#endsInText ? `\n\n${text}` : text);
    this.finish();
    setConversationStatus(this.#conversationId, "error");
  }

  #startTool({ toolCallId, toolCallName, rawEvent }: ToolCallStartEvent): void {
    const { setAgentStatus, upsertToolCall, addTimelinePart, keepNewTurn } = useChatStore.getState();
    const metadata: ToolCallStartMetadata | undefined = rawEvent?.tavo;
    // An event without metadata announces no new tool call. It belongs to an approval: it is the question itself, or
    // repeats the call that waited for it.
    if (!metadata) return;
    keepNewTurn(this.#conversationId);
    const { input, startedAt, kind, agentName, parentCallId, parentAgentName } = metadata;
    this.#toolInputs.set(toolCallId, input);
    upsertToolCall(this.#conversationId, this.#message.id, {
      id: toolCallId,
      name: toolCallName,
      input,
      isExecuting: true,
      startTime: startedAt,
      kind,
      agentName,
      parentCallId,
      parentAgentName,
    });
    // A subagent's call is shown in the subagent's own transcript. In this timeline it would cut the agent's text in
    // two.
    if (parentAgentName) return;
    setAgentStatus("tool-calling", toolCallName, agentName);
    addTimelinePart(this.#conversationId, this.#message.id, {
      id: generateId(),
      type: kind === "delegate" ? "delegate" : "tool",
      stepId: toolCallId,
      toolCallId,
      agentName,
      parentToolCallId: parentCallId,
    });
    this.#endsInText = false;
  }

  #endTool({ toolCallId, content, rawEvent }: ToolCallResultEvent): void {
    const { toolCallName, isError, fileEffects, pictures, noticeCard, endedAt }: ToolCallResultMetadata =
      rawEvent.tavo;
    const result = typeof content === "string" ? content : JSON.stringify(content);
    const { updateToolCall } = useChatStore.getState();
    const messageId = this.#message.id;
    const end = { result, isError, fileEffects, endTime: endedAt, ...(noticeCard && { noticeCard }) };
    updateToolCall(this.#conversationId, messageId, toolCallId, end);
    if (isError) return;
    this.#keepFiles({ id: toolCallId, name: toolCallName, fileEffects, resultContent: pictures })
      .catch((error) => log.warn("The files of a tool call could not be kept", error))
      .then(() => {
        // Show the pictures only now: before `#keepFiles` the host would not find those outside the conversation's
        // folders.
        const withPictures = { ...end, resultContent: pictures };
        if (pictures) updateToolCall(this.#conversationId, messageId, toolCallId, withPictures);
      });
    const input = this.#toolInputs.get(toolCallId);
    toolCallSucceeded.emit({ name: toolCallName, input, workspacePath: this.#workspacePath });
  }

  async #keepFiles(call: Parameters<typeof snapshotToolFileEffects>[1]): Promise<void> {
    const areKept = await snapshotToolFileEffects(this.#conversationId, call, this.#workspacePath);
    // The host has only now noted that these files belong to the conversation. Before that, the views could not find
    // those outside the conversation's folders, so have them look again.
    if (areKept) useChatStore.getState().outputsChanged(this.#conversationId);
  }

  #applyCustom({ name, value }: TavoAgUiCustomEvent): void {
    const store = useChatStore.getState();
    const todos = useTodoProjectionStore.getState();
    switch (name) {
      case TavoAgUiCustomEventName.MODEL_RETRY:
        // The model call broke off and is tried again. Its text stays, and the next try begins a new piece of text.
        this.#commitThinking();
        store.completeTimelineText(this.#conversationId, this.#message.id, "text");
        break;
      case TavoAgUiCustomEventName.USAGE:
        store.updateMessageUsage(this.#conversationId, value, this.#message.id);
        store.setCurrentUsage(value);
        break;
      case TavoAgUiCustomEventName.STEER_MESSAGE:
        this.#continueAfterSteering(value);
        break;
      case TavoAgUiCustomEventName.RUN_TERMINATION:
        this.#termination = value;
        store.setMessageTermination(this.#conversationId, this.#message.id, value);
        break;
      case TavoAgUiCustomEventName.SUBAGENT_RUNS:
        store.updateToolCallSubagentRuns(this.#conversationId, this.#message.id, value.callId, value.runs);
        break;
      case TavoAgUiCustomEventName.TODO_CHANGED:
        todos.setSnapshot(value);
        break;
      case TavoAgUiCustomEventName.TODO_CLEARED:
        todos.clearSnapshot(this.#conversationId);
        break;
      case TavoAgUiCustomEventName.MEMORY_CHANGED:
        announceMemoryChange(value.workspacePath);
        break;
      case TavoAgUiCustomEventName.RUNTIME_TOOL_REQUEST:
        runtimeToolRequested.emit(value);
        break;
      case TavoAgUiCustomEventName.CHANNEL_PUSH_REQUEST:
        answerChannelPush(value);
        break;
    }
  }

  /**
   * The model has read a message that the user sent during the run. The rest of the answer goes into a new message
   * below it.
   */
  #continueAfterSteering({ text, userMessageId, failure }: SteeredMessage): void {
    const { loopId = "", sourceExpert } = this.#message;
    const steeredMessageId = showSteeredMessage(this.#conversationId, this.#message, text, userMessageId);
    const { insertMessageAfter, keepNewTurn, setMessageTermination } = useChatStore.getState();
    keepNewTurn(this.#conversationId);
    if (failure) {
      const termination = reportedTermination(failure.detail ?? "", failure);
      setMessageTermination(this.#conversationId, this.#message.id, termination);
    }
    this.#seal();
    this.#message = emptyAnswer(loopId, sourceExpert);
    this.#endsInText = false;
    insertMessageAfter(this.#conversationId, this.#message, steeredMessageId);
  }

  /**
   * Ends the current message while the run goes on in another one. An empty message is deleted, as when the model reads
   * two new messages of the user in a row.
   */
  #seal(): void {
    this.#commitThinking();
    const { sealStreamingMessage, deleteMessage } = useChatStore.getState();
    sealStreamingMessage(this.#conversationId, this.#message.id);
    const sealed = this.keepAnswer();
    if (sealed && !showsSomething(sealed)) deleteMessage(this.#conversationId, sealed.id);
  }

  /**
   * Adds the current message, as the store has it, to `answers`. Gives undefined when it was taken back, or the user
   * has deleted it.
   */
  keepAnswer(): ChatAssistantMessage | undefined {
    const { messages = [] } = useChatStore.getState().conversations[this.#conversationId] ?? {};
    const answer = messages.findLast(({ id }) => id === this.#message.id);
    if (answer?.role !== "assistant") return undefined;
    this.answers.push(answer);
    return answer;
  }

  #commitThinking(): void {
    if (!this.#thinking) return;
    const { completeTimelineText, updateMessageThinking } = useChatStore.getState();
    completeTimelineText(this.#conversationId, this.#message.id, "thinking");
    updateMessageThinking(this.#conversationId, this.#thinking, this.#message.id);
    this.#thinking = "";
  }
}

function delayOf(event: Event): AnswerDelay | undefined {
  if (event.type !== EventType.CUSTOM) return undefined;
  const { name, value } = event as unknown as TavoAgUiCustomEvent;
  if (name === TavoAgUiCustomEventName.MODEL_RETRY) return "retrying";
  return name === TavoAgUiCustomEventName.CONTEXT_SUMMARY && value.isRunning ? "summarizing" : undefined;
}

type SteeredMessage = Extract<
  TavoAgUiCustomEvent,
  { name: typeof TavoAgUiCustomEventName.STEER_MESSAGE }
>["value"];
type FailedTermination = RunTerminationRecord & { explanation: string };

/** `told` is what the host reported about the end of the run before this error, if anything. */
function reportedTermination(message: string, told: RunTerminationRecord | undefined): FailedTermination {
  // The model ended its answer normally, and there is an error all the same: the answer was empty.
  const isEmpty = told?.reason === "model_stop";
  const reason = !told || isEmpty ? "error" : told.reason;
  const failure = knownFailure(told?.failure ?? { message }, reason === "network_error");
  const explanation = isEmpty ? getI18n().common.terminationEmpty : failureInWords(failure);
  return { source: "runtime", detail: message, at: Date.now(), ...told, failure, reason, explanation };
}

/**
 * Gives a raw error of the system or of the model's vendor a code, if a rule knows it, so that the user reads it in his
 * language.
 */
function knownFailure(failure: FailureReport, isOfNetwork: boolean): FailureReport {
  const { message, code } = failure;
  const mayBeKnown = !code && (isOfNetwork || /^[45]\d\d /.test(message));
  return (mayBeKnown && vendorFailure(message)) || failure;
}

/** A message that an answer can stream into. */
export function emptyAnswer(
  loopId: string,
  sourceExpert: ChatAssistantMessage["sourceExpert"],
): ChatAssistantMessage {
  return {
    id: generateId(),
    role: "assistant",
    content: "",
    timestamp: Date.now(),
    isStreaming: true,
    loopId,
    toolCalls: [],
    timeline: [],
    ...(sourceExpert && { sourceExpert }),
  };
}
