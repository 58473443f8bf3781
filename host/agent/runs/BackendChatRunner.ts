import { fileURLToPath } from "node:url";
import type { Tool } from "../../../runtime/loop/Tool.ts";
import type { ResourceOptions } from "../../../runtime/resources/SessionResources.ts";
import { slashCommand } from "../../../runtime/resources/slashCommand.ts";
import type { AgentSession } from "../../../runtime/sessions/AgentSession.ts";
import type { ContentBlock } from "../../../shared/conversation.ts";
import type { Conversations } from "../../conversations/createConversations.ts";
import type { TodoRefreshReminderPolicy } from "../../conversations/todos/TodoRefreshReminderPolicy.ts";
import { createTavoPermissionGate } from "../permissions/TavoPermissionGate.ts";
import type { ModelRuntimeBridge } from "../sessions/ModelRuntimeBridge.ts";
import type { RuntimeAgentSessionHost } from "../sessions/RuntimeAgentSessionHost.ts";
import { RuntimeSessionEventBridge } from "../sessions/RuntimeSessionEventBridge.ts";
import { forgetRemovedTurns } from "./alignSessionMemory.ts";
import { type EmitBackendChatEvent, identityOf } from "./BackendChatEvent.ts";
import type { BackendChatRequest } from "./BackendChatRequest.ts";
import {
  type ConversationExecutionStrategy,
  ConversationExecutionStrategyResolver,
} from "./ConversationExecutionStrategyResolver.ts";
import { resolveSessionCompletion } from "./resolveSessionCompletion.ts";

const TODO_EXTENSION = fileURLToPath(import.meta.resolve("../../../runtime/extensions/todo/index.ts"));

const CONTINUE_PROMPT = "你的回答因长度限制中断了。请从中断处直接继续，不要重复已经写出的内容。";

export interface BackendChatServices {
  sessions: RuntimeAgentSessionHost;
  models: ModelRuntimeBridge;
  conversations: Pick<Conversations, "folders" | "journal" | "todos" | "usage">;
  todoReminders: TodoRefreshReminderPolicy;
  resources: ResourceOptions;
  /** What the run adds to the agent runtime's own system prompt. */
  buildInstructions(request: BackendChatRequest, execution: ConversationExecutionStrategy): Promise<string>;
  /** What follows the user's words. */
  buildTurnTail(request: BackendChatRequest, execution: ConversationExecutionStrategy): Promise<string>;
  createTools(request: BackendChatRequest, emit: EmitBackendChatEvent): Tool[];
}

/** Runs the turns of all conversations on their agent sessions. */
export class BackendChatRunner {
  readonly #services: BackendChatServices;
  readonly #strategies = new ConversationExecutionStrategyResolver();

  constructor(services: BackendChatServices) {
    this.#services = services;
  }

  /**
   * Runs one turn. A model that fails is an end like any other, told by events; what else goes wrong rejects, and
   * so does a stop.
   */
  async runBackendChat(
    request: BackendChatRequest,
    emit: EmitBackendChatEvent,
    signal: AbortSignal = new AbortController().signal,
  ): Promise<void> {
    const { conversations, sessions } = this.#services;
    const { conversationId } = request;
    const execution = this.#strategies.resolve(request.executionMode, request.agents);
    const tools = this.#services.createTools(request, emit);
    const [instructions, turnTail, runtime] = await Promise.all([
      this.#services.buildInstructions(request, execution),
      this.#services.buildTurnTail(request, execution),
      this.#services.models.create(request),
    ]);
    signal.throwIfAborted();
    const cwd = request.workspacePath || process.cwd();
    const { permissionMode, systemInstructions = "" } = request;
    const session = await sessions.acquire({
      conversationId,
      cwd,
      place: { sessionDir: conversations.folders.agentSession(conversationId), resumeLatest: true },
      ...runtime,
      customTools: tools,
      resources: {
        ...this.#services.resources,
        listSkills: request.skillCatalog === undefined,
        appendSystemPrompt: [instructions, systemInstructions],
      },
      extensionFiles: [TODO_EXTENSION],
      extensions: [createTavoPermissionGate({ permissionMode, workspacePath: cwd, emit })],
    });
    const stop = () => void session.abort();
    signal.addEventListener("abort", stop);
    try {
      const bridge = new RuntimeSessionEventBridge({
        todos: conversations.todos,
        todoReminders: this.#services.todoReminders,
        request,
        emit,
        applicationTools: new Set(tools.map(({ name }) => name)),
      });
      session.subscribe((event) => bridge.handle(event));
      bridge.reconcileFromMessages(session.messages);
      await forgetRemovedTurns(session, request, conversations.journal);
      const earlier = session.messages.length;

      signal.throwIfAborted();
      session.markTurn(request.userMessageId);
      await session.prompt(promptText(session, request.message, turnTail));
      if (isCutOff(session, earlier) && !signal.aborted) {
        bridge.suppressNextUserMessage();
        await session.prompt(CONTINUE_PROMPT, { expandTemplates: false });
      }
      signal.throwIfAborted();

      conversations.usage.capture(conversationId, session);
      const identity = identityOf(request);
      const { record, errorMessage } = resolveSessionCompletion(session.messages.slice(earlier), false);
      emit({ ...identity, type: "termination", record });
      emit(
        errorMessage === undefined
          ? { ...identity, type: "done" }
          : { ...identity, type: "error", message: errorMessage },
      );
    } finally {
      signal.removeEventListener("abort", stop);
      await conversations.usage.captureAndPersist(conversationId, session);
      // Also when a failure has left it busy: the next run must not find this one's tools and questions.
      await sessions.release(conversationId, { abort: true });
    }
  }

  /** Sends a message into the running turn. False when no turn will take it in. */
  steerRuntimeSession(conversationId: string, content: string | ContentBlock[]): boolean {
    const session = this.#services.sessions.get(conversationId);
    if (!session) return false;
    const text = typeof content === "string" ? content : textOf(content);
    return text !== "" && session.steer(text, { echoText: text });
  }
}

function promptText(session: AgentSession, message: string, turnTail: string): string {
  if (runtimeDispatchesCommand(session, message)) return message;
  return [message, turnTail].filter((text) => text.trim()).join("\n\n");
}

/** Whether the session itself knows what to do with a message like "/name …". */
function runtimeDispatchesCommand(session: AgentSession, message: string): boolean {
  const { name = "" } = slashCommand(message) ?? {};
  return name.startsWith("skill:") ? session.hasSkill(name.slice("skill:".length)) : session.hasCommand(name);
}

function isCutOff(session: AgentSession, earlier: number): boolean {
  const answer = session.messages.slice(earlier).findLast((message) => message.role === "assistant");
  return answer?.stopReason === "length";
}

function textOf(content: ContentBlock[]): string {
  return content.flatMap((block) => (block.type === "text" && block.text) || []).join("\n");
}
