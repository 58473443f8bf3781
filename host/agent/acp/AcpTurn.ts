import { randomUUID } from "node:crypto";
import type { AgentContext, PermissionOption, RequestPermissionRequest } from "@agentclientprotocol/sdk";
import { shortened } from "../../../runtime/sessions/shortened.ts";
import { unlessAborted } from "../../../shared/unlessAborted.ts";
import type { BackendChatEvent, ConfirmRequest } from "../contract/BackendChatEvent.ts";
import { AcpEventProjector } from "./AcpEventProjector.ts";

const LONGEST_RESULT = 8_000;

const PERMISSION_OPTIONS: PermissionOption[] = [
  { optionId: "allow_once", name: "允许一次", kind: "allow_once" },
  { optionId: "reject_once", name: "拒绝", kind: "reject_once" },
];

/** Reports a run's events to the client that has sent the prompt, and asks it the run's questions. */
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
        this.answerText += `\n[错误] ${event.message}`;
        this.#say("agent_message_chunk", `[错误] ${event.message}`);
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
        unlessAborted(this.#signal, this.#isAllowed(event)).then(event.resolve, () => event.resolve());
    }
  }

  #say(sessionUpdate: "agent_message_chunk" | "agent_thought_chunk", text: string): void {
    this.updates.emit({ sessionUpdate, messageId: this.messageId, content: { type: "text", text } });
  }

  async #isAllowed({ toolCallId, description, toolName, input }: ConfirmRequest): Promise<boolean> {
    // First send everything that the agent has written so far, because it explains the question.
    await this.updates.drain();
    const toolCall = { toolCallId, title: description, name: toolName, rawInput: input };
    const question: RequestPermissionRequest = {
      sessionId: this.#sessionId,
      toolCall,
      options: PERMISSION_OPTIONS,
    };
    const { outcome } = await this.#client.request("session/request_permission", question);
    return outcome.outcome === "selected" && outcome.optionId.startsWith("allow");
  }
}
