import { isDeepStrictEqual } from "node:util";
import type { Reach } from "../../../runtime/loop/Reach.ts";
import type { SessionEvent, ToolCallEnd } from "../../../runtime/loop/SessionEvent.ts";
import type { AssistantMessage, Message, Usage, UserMessage } from "../../../runtime/models/types.ts";
import { absolutePath } from "../../../runtime/tools/paths.ts";
import { normalizeFileEffects } from "../../../shared/fileEffects.ts";
import { recordOf } from "../../../shared/looseValues.ts";
import type { FileEffect, RunTerminationRecord } from "../../../shared/run.ts";
import type { TodoInput, TodoSnapshot } from "../../../shared/todos.ts";
import type { ConversationTodoService } from "../../conversations/todos/ConversationTodoService.ts";
import type { TodoRefreshReminderPolicy } from "../../conversations/todos/TodoRefreshReminderPolicy.ts";
import { log } from "../../log.ts";
import { type EmitBackendChatEvent, identityOf, type RunIdentity } from "../contract/BackendChatEvent.ts";
import type { BackendChatRequest } from "../contract/BackendChatRequest.ts";
import { resolveSessionCompletion } from "../runs/resolveSessionCompletion.ts";
import { SubagentRunTracker } from "../subagents/SubagentRunTracker.ts";
import type { ToolResultArtifactRepository } from "../tools/ToolResultArtifactRepository.ts";
import { unsentMailCard } from "../tools/unsentMailCard.ts";
import { TODO_TOOL, todoRuntimeProjection } from "./TodoRuntimeProjection.ts";
import { toolResultText } from "./toolResultText.ts";

const MEMORY_CHANGING_TOOLS = ["memory_add", "memory_replace", "memory_remove"];

export interface SessionEventBridgeOptions {
  request: BackendChatRequest;
  emit: EmitBackendChatEvent;
  /** These tools announce their calls themselves, once they run. */
  applicationTools: ReadonlySet<string>;
  todos: ConversationTodoService;
  todoReminders: TodoRefreshReminderPolicy;
  artifacts: ToolResultArtifactRepository;
  workspacePath: string;
}

/** Tells a run's client what the agent session does. One for each run. */
export class RuntimeSessionEventBridge {
  readonly #options: SessionEventBridgeOptions;
  readonly #identity: RunIdentity;
  readonly #subagents = new SubagentRunTracker((callId, runs) =>
    this.#options.emit({ ...this.#identity, type: "subagent_runs", callId, runs }),
  );
  #todoMirror = Promise.resolve();
  /** The list of the turns that this one leaves out. */
  #earlierTodos: TodoSnapshot | null = null;
  #latestAnswer: AssistantMessage | undefined;
  /** The run's own prompts, which are no news to the client. */
  #ownPrompts = 1;

  constructor(options: SessionEventBridgeOptions) {
    this.#options = options;
    this.#identity = identityOf(options.request);
  }

  /** The conversation's delegated runs that may still be at work in the background. */
  get activeAsyncRunIds(): ReadonlySet<string> {
    return this.#subagents.activeAsyncRunIds;
  }

  /** The session is about to get a prompt that the user did not write. */
  suppressNextUserMessage(): void {
    this.#ownPrompts++;
  }

  handle(event: SessionEvent): void {
    const { emit, applicationTools } = this.#options;
    if (event.type === "message_update") {
      const { type, delta } = event.assistantMessageEvent;
      emit({ ...this.#identity, type: type === "text_delta" ? "text_delta" : "reasoning_delta", delta });
    } else if (event.type === "retry") {
      emit({ ...this.#identity, type: "model_retry" });
    } else if (event.type === "compaction") {
      emit({ ...this.#identity, type: "context_summary", isRunning: event.isRunning });
    } else if (event.type === "message_start") {
      if (event.message.role === "user") this.#echo(event.message, event.turn);
    } else if (event.type === "message_end") {
      if (event.message.role === "assistant") this.#endAnswer(event.message);
    } else if ("toolName" in event && applicationTools.has(event.toolName)) {
      if (event.type !== "tool_execution_end" || event.hasRun) return;
      this.#startTool(event);
      this.#endTool(event);
    } else if ("toolName" in event) {
      if (event.type === "tool_execution_start") this.#startTool(event);
      else if (event.type === "tool_execution_end") this.#endTool(event);
      this.#subagents.handle(event);
    }
  }

  /** For a child's mails and failed calls, which stand below the answer. Its other calls are in its transcript alone. */
  tellOfChild(call: ToolCallEnd, agent: string): void {
    this.#startTool(call, agent);
    this.#endTool(call);
  }

  /** Brings back what earlier turns left. `before` still has those that the user has taken out since. */
  async reconcileFromMessages(messages: readonly Message[], before = messages): Promise<void> {
    this.#subagents.reconcileAsyncRunIds(before);
    const items = todoRuntimeProjection.latestFromMessages(messages);
    const isCurrent = isDeepStrictEqual(items, todoRuntimeProjection.latestFromMessages(before));
    if (!isCurrent) {
      this.#earlierTodos = await this.#options.todos.get(this.#identity.conversationId);
      // Only an empty list may be followed by one that opens completed items again.
      this.#mirrorTodos([]);
    }
    if (items) this.#mirrorTodos(items);
    // The turn's prompt will tell of the list.
    if (!isCurrent) await this.settle();
  }

  /** For the turns that were left out and stand after all. */
  async bringBackTodos(): Promise<void> {
    if (!this.#earlierTodos) return;
    this.#mirrorTodos([]);
    this.#mirrorTodos(
      this.#earlierTodos.items.map((item) => ({
        content: item.content,
        status: item.status,
        ...(item.status === "in_progress" && { active_form: item.activeForm }),
      })),
    );
    await this.settle();
  }

  #endAnswer(message: AssistantMessage): void {
    this.#latestAnswer = message;
    this.#emitUsage(message.usage);
  }

  #echo({ content }: UserMessage, userMessageId: string | undefined): void {
    if (this.#ownPrompts > 0) {
      this.#ownPrompts--;
      return;
    }
    const parts = typeof content === "string" ? [{ type: "text" as const, text: content }] : content;
    const text = parts.map((part) => (part.type === "text" ? part.text : "")).join("");
    const failure = this.#takeFailure();
    if (text) this.#options.emit({ ...this.#identity, type: "steer_message", text, userMessageId, failure });
  }

  /** How the answer failed that came before the user's new message: the run goes on, and will not tell of it. */
  #takeFailure(): RunTerminationRecord | undefined {
    if (this.#latestAnswer?.stopReason !== "error") return undefined;
    const { record } = resolveSessionCompletion([this.#latestAnswer]);
    this.#latestAnswer = undefined;
    return record;
  }

  #emitUsage({ input, output, cacheRead, cacheWrite }: Usage): void {
    this.#options.emit({
      ...this.#identity,
      type: "usage",
      inputTokens: input + cacheRead + cacheWrite,
      outputTokens: output,
      cacheReadInputTokens: cacheRead,
      cacheCreationInputTokens: cacheWrite,
    });
  }

  #startTool(
    event: Extract<SessionEvent, { type: "tool_execution_start" }> | ToolCallEnd,
    parentAgentName?: string,
  ): void {
    const { toolCallId, toolName, args } = event;
    this.#options.emit({
      ...this.#identity,
      ...this.#subagents.delegationOf(event),
      type: "tool_start",
      callId: toolCallId,
      name: toolName,
      input: recordOf(args),
      parentAgentName,
      startedAt: Date.now(),
    });
  }

  #endTool(event: ToolCallEnd): void {
    const { toolCallId, toolName, reach, result, isError } = event;
    const { emit, request, artifacts, workspacePath } = this.#options;
    const pictures = artifacts.keepPictures(request.conversationId, result.content);
    const items = !isError && toolName === TODO_TOOL && todoRuntimeProjection.project(result);
    if (items) this.#mirrorTodos(items);
    if (!isError && MEMORY_CHANGING_TOOLS.includes(toolName)) {
      emit({ ...this.#identity, type: "memory_changed", workspacePath: request.workspacePath });
    }
    emit({
      ...this.#identity,
      ...this.#subagents.delegationOf(event),
      type: "tool_end",
      callId: toolCallId,
      name: toolName,
      result: toolResultText(result),
      isError,
      fileEffects: isError ? [] : writtenFiles(reach, workspacePath),
      ...(pictures.length > 0 && { pictures }),
      noticeCard: isError ? unsentMailCard(toolCallId, reach) : undefined,
      endedAt: Date.now(),
    });
  }

  /** Resolves when the client has heard of every change to the todo list. */
  async settle(): Promise<void> {
    await this.#todoMirror;
  }

  /** The work goes on meanwhile. */
  #mirrorTodos(items: TodoInput[]): void {
    this.#todoMirror = this.#todoMirror.then(() => this.#storeTodos(items));
  }

  async #storeTodos(items: TodoInput[]): Promise<void> {
    const { emit, todos, todoReminders } = this.#options;
    const { conversationId } = this.#identity;
    try {
      if (items.length === 0) {
        await todos.remove(conversationId);
        emit({ ...this.#identity, type: "todo_cleared" });
        return;
      }
      const snapshot = await todos.replace({ conversationId, todos: items }, { strict: false });
      emit({ ...this.#identity, type: "todo_changed", snapshot });
      todoReminders.noteToolCompletion(conversationId, snapshot, true);
    } catch (error) {
      const attempt = items.length === 0 ? "clear runtime projection" : "mirror runtime snapshot";
      log("todo", `Failed to ${attempt}:`, error);
    }
  }
}

/** The runtime's own file tools write what they were asked to, and nothing else. */
function writtenFiles({ writes = [] }: Reach, workspacePath: string): FileEffect[] {
  return normalizeFileEffects(
    writes.map((path) => ({
      // In its full form: the next call may write the path of the same file in another way.
      path: absolutePath(workspacePath, path),
      operation: "write",
      role: "deliverable",
      source: "declared",
    })),
  );
}
