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
  /** The names of the application's tools. These report their calls to the client themselves when they run. */
  applicationTools: ReadonlySet<string>;
  todos: ConversationTodoService;
  todoReminders: TodoRefreshReminderPolicy;
  artifacts: ToolResultArtifactRepository;
  workspacePath: string;
}

/** Reports to a run's client what happens in the agent session. Each run has its own. */
export class RuntimeSessionEventBridge {
  readonly #options: SessionEventBridgeOptions;
  readonly #identity: RunIdentity;
  readonly #subagents = new SubagentRunTracker((callId, runs) =>
    this.#options.emit({ ...this.#identity, type: "subagent_runs", callId, runs }),
  );
  #todoMirror = Promise.resolve();
  /** The todo list of the turns that this run replaces. If no answer comes, these turns stay, and so must the list. */
  #earlierTodos: TodoSnapshot | null = null;
  #latestAnswer: AssistantMessage | undefined;
  /** How many of the run's own prompts are still to come. They are not reported: the client knows them already. */
  #ownPrompts = 1;

  constructor(options: SessionEventBridgeOptions) {
    this.#options = options;
    this.#identity = identityOf(options.request);
  }

  /** Ids of the conversation's subagent runs that may still be working in the background. */
  get activeAsyncRunIds(): ReadonlySet<string> {
    return this.#subagents.activeAsyncRunIds;
  }

  /** To be called before the session gets a prompt that the user has not written. */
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

  /** Reports a subagent's mail or failed call, shown below the answer. Its other calls are only in its transcript. */
  tellOfChild(call: ToolCallEnd, agent: string): void {
    this.#startTool(call, agent);
    this.#endTool(call);
  }

  /**
   * Restores the todo list and the background runs of earlier turns. `before` also has the messages that the user has
   * removed since the last run: what they have started in the background may still be running.
   */
  async reconcileFromMessages(messages: readonly Message[], before = messages): Promise<void> {
    this.#subagents.reconcileAsyncRunIds(before);
    const items = todoRuntimeProjection.latestFromMessages(messages);
    const isCurrent = isDeepStrictEqual(items, todoRuntimeProjection.latestFromMessages(before));
    if (!isCurrent) {
      this.#earlierTodos = await this.#options.todos.get(this.#identity.conversationId);
      // Clear the stored list first: a new list would be refused if it reopened items that are completed in the stored
      // one.
      this.#mirrorTodos([]);
    }
    if (items) this.#mirrorTodos(items);
    // Wait until the restored todo list is stored, because the prompt of this turn will contain it.
    if (!isCurrent) await this.settle();
  }

  /** Restores the todo list if the turns that this run should replace stay after all. */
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

  /**
   * How the last answer before the user's new message has failed, if it did. The run continues after this message, so
   * the record of the run's end will not mention the failure.
   */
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

  /** Resolves when all changes to the todo list are stored and reported to the client. */
  async settle(): Promise<void> {
    await this.#todoMirror;
  }

  /** Stores a new todo list, without making the agent wait for it. */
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

/** The files written by a call of the runtime's own file tools: exactly those that the call names. */
function writtenFiles({ writes = [] }: Reach, workspacePath: string): FileEffect[] {
  return normalizeFileEffects(
    writes.map((path) => ({
      // As an absolute path, because the next call may name the same file in another way.
      path: absolutePath(workspacePath, path),
      operation: "write",
      role: "deliverable",
      source: "declared",
    })),
  );
}
