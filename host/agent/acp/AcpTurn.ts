import { randomUUID } from "node:crypto";
import type { AgentContext, RequestPermissionRequest } from "@agentclientprotocol/sdk";
import { shortened } from "../../../runtime/sessions/shortened.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import type { BackendChatEvent, ConfirmRequest } from "../contract/BackendChatEvent.ts";
import { AcpEventProjector } from "./AcpEventProjector.ts";
import { errorLine, permissionOptions, questionInWords } from "./editorWords.ts";

const LONGEST_RESULT = 8_000;

/** Tells a client what the run of its prompt does, and puts the run's questions to it. */
export class AcpTurn {
  readonly messageId = `acp-${randomUUID()}`;
  readonly updates: AcpEventProjector;
  answerText = "";
  readonly #client: AgentContext;
  readonly #sessionId: string;
  readonly #signal: AbortSignal;

  constructor(client: AgentContext, sessionId: string, signal: AbortSignal) {
    this.updates = new AcpEventProjector(client, sessionId);
    this.#client = client;
    this.#sessionId = sessionId;
    this.#signal = signal;
  }

  projectEvent(event: BackendChatEvent): void {
    switch (event.type) {
      case "text_delta":
        this.answerText += event.delta;
        this.#say("agent_message_chunk", event.delta);
        break;
      case "reasoning_delta":
        this.#say("agent_thought_chunk", event.delta);
        break;
      case "error":
        this.answerText += `\n${errorLine(event)}`;
        this.#say("agent_message_chunk", errorLine(event));
        break;
      case "tool_start": {
        const { callId: toolCallId, name, input: rawInput } = event;
        const call = { toolCallId, title: name, name, rawInput };
        this.updates.emit({ sessionUpdate: "tool_call", ...call, status: "in_progress", kind: "other" });
        break;
      }
      case "tool_end":
        this.updates.emit({
          sessionUpdate: "tool_call_update",
          toolCallId: event.callId,
          status: event.isError ? "failed" : "completed",
          content: [
            {
              type: "content",
              content: { type: "text", text: shortened(event.result, LONGEST_RESULT).toWellFormed() },
            },
          ],
        });
        break;
      case "confirm_request":
        unlessAborted(this.#signal, this.#isAllowed(event)).then(event.resolve, () => event.resolve(false));
    }
  }

  #say(sessionUpdate: "agent_message_chunk" | "agent_thought_chunk", text: string): void {
    this.updates.emit({ sessionUpdate, messageId: this.messageId, content: { type: "text", text } });
  }

  async #isAllowed(request: ConfirmRequest): Promise<boolean> {
    // The user reads what has led to the question first.
    await this.updates.drain();
    const { toolCallId, toolName, input } = request;
    const toolCall = { toolCallId, title: questionInWords(request), name: toolName, rawInput: input };
    const question: RequestPermissionRequest = {
      sessionId: this.#sessionId,
      toolCall,
      options: permissionOptions(),
    };
    const { outcome } = await this.#client.request("session/request_permission", question);
    return outcome.outcome === "selected" && outcome.optionId.startsWith("allow");
  }
}
