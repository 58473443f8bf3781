/*
 * Turns the events of the runtime's stream into those that a caller of `chat` receives. Text,
 * thinking and tool calls are translated one to one, and an error event becomes an exception. The
 * final event is split into several, for which it reads the finished message. No state is kept
 * between events.
 */
import type { ModelApi, StopReason, StreamEvent, Usage } from "../../../runtime/models/types.ts";
import { isRecord } from "../../../shared/isRecord.ts";
import { jsonIn } from "../../../shared/looseValues.ts";
import type { ResponsesReasoningItem } from "../../../shared/run.ts";

export type ChatEvent =
  | { type: "text"; text: string }
  | { type: "thinking"; thinking: string }
  | { type: "tool_use"; id: string; name: string; input: Record<string, unknown> }
  | { type: "response_reasoning_item"; item: ResponsesReasoningItem }
  | { type: "usage"; usage: Usage }
  | { type: "done"; stopReason: StopReason; usage: Usage; termination: ChatTermination };

/**
 * Tells by which kind of API the answer ended, and with which reason.
 */
interface ChatTermination {
  protocol: "openai-responses" | "openai-chat-completions";
  signal: "response_completed" | "finish_reason";
  finishReason: StopReason;
}

/** Translates an event of the model's stream for the caller of `chat`. Throws the error of an error event. */
export function chatEvents(event: StreamEvent): ChatEvent[] {
  switch (event.type) {
    case "text_delta":
      return [{ type: "text", text: event.delta }];
    case "thinking_delta":
      return [{ type: "thinking", thinking: event.delta }];
    case "tool_call": {
      const { id, name, arguments: input } = event.toolCall;
      return [{ type: "tool_use", id, name, input }];
    }
    case "error":
      throw event.error;
    // The order matters to a caller that stops at "done": reasoning items and usage come before
    // it. Two thinking parts with an item in their signature give four events.
    case "done": {
      const { content, usage, stopReason, api } = event.message;
      const items = content.flatMap((part) =>
        part.type === "thinking" ? reasoningItems(part.thinkingSignature) : [],
      );
      return [
        ...items.map((item) => ({ type: "response_reasoning_item" as const, item })),
        { type: "usage", usage },
        { type: "done", stopReason, usage, termination: terminationOf(api, stopReason) },
      ];
    }
  }
}

/**
 * The reasoning item in a signature. Only the Responses API puts one there, as JSON; all other signatures give an empty
 * list.
 */
function reasoningItems(signature = ""): ResponsesReasoningItem[] {
  const item = jsonIn(signature);
  return isRecord(item) ? [item] : [];
}

/**
 * Decides by the API's name: "openai-responses" contains "responses", whereas "anthropic-messages"
 * does not and is reported like chat completions.
 */
function terminationOf(api: ModelApi, finishReason: StopReason): ChatTermination {
  return api.includes("responses")
    ? { protocol: "openai-responses", signal: "response_completed", finishReason }
    : { protocol: "openai-chat-completions", signal: "finish_reason", finishReason };
}
