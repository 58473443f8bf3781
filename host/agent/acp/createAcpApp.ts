import { type AgentApp, agent, RequestError } from "@agentclientprotocol/sdk";
import { log } from "../../log.ts";
import type { BackendChatRunner } from "../runs/BackendChatRunner.ts";
import { explainRunFailure } from "../runs/explainRunFailure.ts";
import { AcpContentAdmission } from "./AcpContentAdmission.ts";
import { AcpContentError } from "./AcpContentError.ts";
import { AcpMethods } from "./AcpMethods.ts";
import { AcpSessionRegistry } from "./AcpSessionRegistry.ts";
import { type AcpModelSources, acpRunConfig } from "./acpRunConfig.ts";

const INVALID_PARAMS = -32602;
const INTERNAL_ERROR = -32603;

interface AcpContext extends AcpModelSources {
  dataDirectory: string;
  version: string;
  runner: BackendChatRunner;
  /** Ends the background work of a conversation. */
  endConversation(conversationId: string): Promise<void>;
}

export interface AcpApp {
  registry: AcpSessionRegistry;
  /**
   * To be called for each new connection. Requests don't say over which connection they came, so each one gets an agent
   * of its own.
   */
  createAgent(): AgentApp;
}

/** The agent as a server of the Agent Client Protocol. */
export async function createAcpApp(context: AcpContext): Promise<AcpApp> {
  const content = new AcpContentAdmission(context.dataDirectory);
  const registry = new AcpSessionRegistry(content, context.endConversation);
  const methods = new AcpMethods({ ...context, config: await acpRunConfig(context), registry, content });

  function createAgent(): AgentApp {
    const connection = {};
    return agent({ name: "TavoAgent ACP server" })
      .onConnect(({ signal }) => {
        signal.addEventListener("abort", () => void registry.leave(connection));
      })
      .onRequest("initialize", ({ params }) => methods.initialize(params.protocolVersion))
      .onRequest("session/new", ({ params }) => answered(methods.newSession(params, connection)))
      .onRequest("session/load", ({ params, client }) =>
        answered(methods.loadSession(params, connection, client)),
      )
      .onRequest("session/close", ({ params }) => answered(registry.close(params.sessionId)))
      .onRequest("session/prompt", ({ params, client, signal }) =>
        answered(methods.prompt(params, client, signal)),
      )
      .onNotification("session/cancel", ({ params }) => registry.cancel(params.sessionId));
  }

  return { registry, createAgent };
}

/** Turns errors into those of the protocol. For any other error, the client would only be told "Internal error". */
async function answered<Answer>(work: Promise<Answer>): Promise<Answer> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof AcpContentError) throw new RequestError(INVALID_PARAMS, error.message);
    log("acp", "A request failed:", error);
    throw new RequestError(INTERNAL_ERROR, explainRunFailure(error).message);
  }
}
