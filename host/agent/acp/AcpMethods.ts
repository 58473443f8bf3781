import { randomUUID } from "node:crypto";
import {
  type AgentContext,
  type InitializeResponse,
  type LoadSessionRequest,
  type NewSessionRequest,
  PROTOCOL_VERSION,
  type PromptRequest,
  type PromptResponse,
} from "@agentclientprotocol/sdk";
import type { BackendChatRunner } from "../runs/BackendChatRunner.ts";
import type { AcpContentAdmission, AcpMessage } from "./AcpContentAdmission.ts";
import { AcpEventProjector } from "./AcpEventProjector.ts";
import type { AcpSession, AcpSessionRegistry, AcpSessionSetup } from "./AcpSessionRegistry.ts";
import { AcpTurn } from "./AcpTurn.ts";
import type { AcpRunConfig } from "./acpRunConfig.ts";
import { toTavoMcpServer } from "./toTavoMcpServer.ts";

interface AcpMethodsOptions {
  version: string;
  config: AcpRunConfig;
  registry: AcpSessionRegistry;
  content: AcpContentAdmission;
  runner: Pick<BackendChatRunner, "runBackendChat">;
}

/** The methods of the protocol. Each session is a conversation, and each prompt starts a run in it. */
export class AcpMethods {
  readonly #options: AcpMethodsOptions;

  constructor(options: AcpMethodsOptions) {
    this.#options = options;
  }

  initialize(clientVersion: number): InitializeResponse {
    const { version, config } = this.#options;
    return {
      protocolVersion: Math.min(clientVersion, PROTOCOL_VERSION),
      agentInfo: { name: "TavoAgent", title: "TavoAgent", version },
      agentCapabilities: {
        loadSession: true,
        promptCapabilities: { image: config.visionInput === true },
        mcpCapabilities: { http: true },
        sessionCapabilities: { close: {} },
      },
    };
  }

  async newSession(request: NewSessionRequest, connection: object): Promise<{ sessionId: string }> {
    const sessionId = randomUUID();
    await this.#options.registry.create(setupOf(sessionId, request), connection);
    return { sessionId };
  }

  /** Sends the earlier messages to the client before the request is answered. */
  async loadSession(request: LoadSessionRequest, connection: object, client: AgentContext): Promise<void> {
    const { registry, content } = this.#options;
    const { sessionId, history } = await registry.load(setupOf(request.sessionId, request), connection);
    const updates = new AcpEventProjector(client, sessionId);
    for (const message of await content.hydrateHistory(history)) replay(message, updates);
    await updates.drain();
  }

  /** `withdrawn` fires when the client cancels the request or disconnects. */
  async prompt(
    request: PromptRequest,
    client: AgentContext,
    withdrawn: AbortSignal,
  ): Promise<PromptResponse> {
    const { registry } = this.#options;
    const session = registry.require(request.sessionId);
    const active = registry.begin(session);
    const signal = AbortSignal.any([active.stop.signal, withdrawn]);
    const turn = new AcpTurn(client, session.sessionId, signal);
    try {
      await this.#run(session, request, turn, signal);
    } catch (error) {
      if (!signal.aborted) throw error;
    } finally {
      await turn.updates.drain();
      registry.finish(session, active);
    }
    return { stopReason: signal.aborted ? "cancelled" : "end_turn" };
  }

  async #run(
    session: AcpSession,
    { prompt }: PromptRequest,
    turn: AcpTurn,
    signal: AbortSignal,
  ): Promise<void> {
    const { config, content, registry, runner } = this.#options;
    const { sessionId, cwd, mcpServers } = session;
    const admitted = await content.admit(sessionId, prompt, config.visionInput === true);
    signal.throwIfAborted();
    const earlier = await content.hydrateHistory(session.history);
    const userMessageId = `acp-${randomUUID()}`;
    const run = runner.runBackendChat(
      {
        ...config,
        conversationId: sessionId,
        autoTitlePending: false,
        userMessageId,
        messageId: turn.messageId,
        loopId: `acp-loop-${randomUUID()}`,
        message: admitted.text,
        history: [
          ...earlier.map((message, index) => ({ ...message, id: `acp-history-${index}` })),
          { ...admitted.runtimeMessage, id: userMessageId },
        ],
        workspacePath: cwd,
        mcpServers: mcpServers.length > 0 ? mcpServers : undefined,
        origin: { kind: "editor" },
      },
      (event) => turn.projectEvent(event),
      signal,
    );
    // If the run was stopped, what it has answered so far is still stored in the conversation.
    await run.catch((error) => {
      if (!signal.aborted) throw error;
    });
    await registry.commitTurn(session, admitted.persistedMessage, turn.answerText);
  }
}

function setupOf(sessionId: string, { cwd, mcpServers }: NewSessionRequest): AcpSessionSetup {
  return { sessionId, cwd, mcpServers: mcpServers.flatMap((entry) => toTavoMcpServer(entry) ?? []) };
}

function replay({ role, content }: AcpMessage, updates: AcpEventProjector): void {
  const sessionUpdate = role === "user" ? "user_message_chunk" : "agent_message_chunk";
  // Without an id, the client would join two successive messages from the same side.
  const messageId = `acp-${randomUUID()}`;
  for (const block of typeof content === "string" ? [{ type: "text" as const, text: content }] : content) {
    if (block.type === "text") updates.emit({ sessionUpdate, messageId, content: block });
    else if (block.type === "image") {
      const { media_type: mimeType, data } = block.source;
      updates.emit({ sessionUpdate, messageId, content: { type: "image", mimeType, data } });
    }
  }
}
